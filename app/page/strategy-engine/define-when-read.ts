/** A field that is computed when it is first read. It can be written and listed like any other. */
export function defineWhenRead<Target extends object, Key extends keyof Target>(
  target: Target,
  key: Key,
  compute: () => Target[Key],
): void {
  const settle = (value: Target[Key]) => {
    Object.defineProperty(target, key, {
      value,
      writable: true,
      enumerable: true,
      configurable: true,
    });
    return value;
  };
  Object.defineProperty(target, key, {
    get: () => settle(compute()),
    set: settle,
    enumerable: true,
    configurable: true,
  });
}

export type Computed<Source, Fields> = { [Key in keyof Fields]: (source: Source) => Fields[Key] };

/**
 * Defines fields that are computed on first read, from a source that each object gets. All objects
 * share the functions: a closure per object would keep everything that it references in memory.
 */
export function createLazyFields<Source, Fields extends object>(compute: Computed<Source, Fields>) {
  const hidden = Symbol('source and values');
  type Holder = { [hidden]: { source: Source; values: Partial<Fields> } };

  const accessors: PropertyDescriptorMap = {};
  for (const key of Object.keys(compute) as (keyof Fields & string)[]) {
    accessors[key] = {
      enumerable: true,
      configurable: true,
      get(this: Holder) {
        const { source, values } = this[hidden];
        return (values[key] ??= compute[key](source));
      },
      set(this: Holder, value: Fields[typeof key]) {
        this[hidden].values[key] = value;
      },
    };
  }

  return function define<Target extends object>(target: Target, source: Source): Target & Fields {
    Object.defineProperty(target, hidden, { value: { source, values: {} } });
    return Object.defineProperties(target, accessors) as Target & Fields;
  };
}

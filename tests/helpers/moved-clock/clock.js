/* Changes the clock and timers of the process or page that loads it. */
{
  const { from, startedAt, speed } = globalThis.movedClock ?? JSON.parse(process.env.MOVED_CLOCK);
  const RealDate = Date;
  const now = () => Math.floor(from + (RealDate.now() - startedAt) * speed);
  globalThis.Date = new Proxy(RealDate, {
    construct: (target, parts, self) =>
      Reflect.construct(target, parts.length > 0 ? parts : [now()], self),
    get: (target, name) => (name === 'now' ? now : Reflect.get(target, name)),
  });
  // Libraries import the timers from this module.
  for (const owner of [globalThis, globalThis.process?.getBuiltinModule('node:timers')]) {
    for (const name of owner && speed !== 1 ? ['setTimeout', 'setInterval'] : []) {
      const start = owner[name];
      owner[name] = (work, ms, ...rest) => start(work, ms / speed, ...rest);
    }
  }
}

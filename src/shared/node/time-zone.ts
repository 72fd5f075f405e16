const LOOK_MS = 10_000;

const zoneNow = (): string => {
  // Only this has a process read the system's zone again: it keeps the one of its start.
  if (process.env.TZ === undefined) delete process.env.TZ;
  return new Intl.DateTimeFormat().resolvedOptions().timeZone;
};

/** Has this process go on in the system's time zone where that changes, as on a journey; gives what ends that. */
export function followTimeZone(onChange?: () => void): () => void {
  // A look takes ten milliseconds, which a start has no time for.
  let zone: string | undefined;
  const timer = setInterval(() => {
    const before = zone;
    zone = zoneNow();
    if (before !== undefined && zone !== before) onChange?.();
  }, LOOK_MS);
  timer.unref();
  return () => clearInterval(timer);
}

/** The fastest of many runs, in milliseconds: what else the machine does only ever adds to one. */
export function fastest(work: () => void): number {
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < 300; round += 1) {
    const start = performance.now();
    for (let call = 0; call < 10; call += 1) work();
    best = Math.min(best, performance.now() - start);
  }
  return best;
}

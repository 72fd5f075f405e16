const BAR_COUNT = 40;
/** The loudness that fills a bar. */
const LOUDEST = 1024;
/** Silence has a bar too. */
const LOWEST_BAR = 0.1;

/** The bars of a voice message, each as a share of the whole height: the loudest of its part of the message. */
export function waveformBars(amplitudes: readonly number[]): readonly number[] {
  const count = amplitudes.length;
  return Array.from({ length: BAR_COUNT }, (_, bar) => {
    const start = Math.floor((bar * count) / BAR_COUNT);
    const end = Math.max(start + 1, Math.floor(((bar + 1) * count) / BAR_COUNT));
    const loudness = Math.max(0, ...amplitudes.slice(start, end));
    return Math.min(1, Math.max(LOWEST_BAR, loudness / LOUDEST));
  });
}

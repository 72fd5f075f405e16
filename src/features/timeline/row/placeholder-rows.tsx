import styles from "./placeholder-rows.module.css";

/** The widths of each row's name and text, in pixels. */
const WIDTHS = [
  [96, 420],
  [140, 260],
  [72, 560],
  [118, 330],
  [160, 480],
  [88, 300],
  [130, 610],
  [104, 380],
  [150, 220],
  [80, 500],
] as const;

interface PlaceholderProps {
  /** The rows breathe while the window has the focus. */
  readonly pulses: boolean;
}

function PlaceholderRow({ index, pulses }: PlaceholderProps & { readonly index: number }) {
  return (
    <div aria-hidden="true" data-pulse={pulses} className={styles.row}>
      <span className={styles.face} />
      <span className={styles.bars}>
        {WIDTHS[index % WIDTHS.length]?.map((width) => (
          <span key={width} className={styles.bar} style={{ width }} />
        ))}
      </span>
    </div>
  );
}

/** The skeleton that stands in for the messages while a timeline opens. */
export function PlaceholderRows({ pulses }: PlaceholderProps) {
  return (
    <div role="status" aria-label="Loading messages" className={styles.opening}>
      {WIDTHS.map((_, index) => (
        <PlaceholderRow key={index} index={index} pulses={pulses} />
      ))}
    </div>
  );
}

/** Stands over the messages while older ones load. */
export function OlderPlaceholder({ pulses }: PlaceholderProps) {
  return (
    <div role="status" aria-label="Loading older messages">
      <PlaceholderRow index={0} pulses={pulses} />
    </div>
  );
}

import { classNames } from "../../../common/controls/class-names.ts";
import type { Subsection } from "../navigation/section-words.ts";
import { subsectionAnchor } from "./anchors.ts";
import styles from "./subsection.module.css";

interface SubsectionHeadingProps {
  readonly subsection: Subsection;
  /** For a control that is named by the heading. */
  readonly id?: string | undefined;
  /** Stands a little nearer to what follows. */
  readonly tight?: boolean | undefined;
}

/** Heads a part of a section. The navigation scrolls to it. */
export function SubsectionHeading({ subsection, id, tight = false }: SubsectionHeadingProps) {
  return (
    <h2 id={id} {...subsectionAnchor(subsection)} className={classNames(styles.heading, tight && styles.tight)}>
      {subsection.title}
    </h2>
  );
}

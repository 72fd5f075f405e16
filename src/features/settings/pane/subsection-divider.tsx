import { classNames } from "../../../common/controls/class-names.ts";
import styles from "./subsection.module.css";

interface SubsectionDividerProps {
  /** Plain switch rows stand before it. */
  readonly afterSwitches?: boolean | undefined;
  /** How far it stands below what is before it, in pixels, where neither usual distance fits. */
  readonly above?: number | undefined;
}

/** Parts two subsections. */
export function SubsectionDivider({ afterSwitches = false, above }: SubsectionDividerProps) {
  return (
    <hr
      style={above === undefined ? undefined : { marginTop: above }}
      className={classNames(styles.divider, afterSwitches && styles.afterSwitches)}
    />
  );
}

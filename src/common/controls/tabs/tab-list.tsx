import type { KeyboardEvent } from "react";
import { classNames } from "../class-names.ts";
import ring from "../focus/focus-ring.module.css";
import styles from "./tab-list.module.css";

interface TabListProps<Tab extends string> {
  readonly label: string;
  readonly tabs: readonly Tab[];
  readonly shown: Tab;
  readonly onShow: (tab: Tab) => void;
  /** The id of the element that shows what belongs to the tab. */
  readonly panel: string;
  readonly className?: string | undefined;
}

const STEPS: Readonly<Record<string, 1 | -1>> = { ArrowRight: 1, ArrowLeft: -1 };

function goAlong(event: KeyboardEvent): void {
  const step = STEPS[event.key];
  if (!step) return;
  const tabs = [...event.currentTarget.querySelectorAll("button")];
  const next = tabs.indexOf(event.target as HTMLButtonElement) + step;
  tabs.at(next % tabs.length)?.focus();
}

/** The names of what one panel shows by turns. The arrow keys go from one to the next. */
export function TabList<Tab extends string>({ label, tabs, shown, onShow, panel, className }: TabListProps<Tab>) {
  return (
    <div role="tablist" aria-label={label} className={classNames(styles.tabs, className)} onKeyDown={goAlong}>
      {tabs.map((tab) => (
        <button
          key={tab}
          type="button"
          role="tab"
          aria-selected={tab === shown}
          aria-controls={panel}
          onClick={() => onShow(tab)}
          className={classNames(styles.tab, ring.ring)}
        >
          {tab}
        </button>
      ))}
    </div>
  );
}

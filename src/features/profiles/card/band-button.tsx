import type { ComponentProps } from "react";
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import styles from "./band-button.module.css";

/** A round button on the coloured band of a card. */
export function BandButton(props: Omit<ComponentProps<typeof IconButton>, "className">) {
  return <IconButton {...props} className={styles.button} />;
}

/** Leads a moderator to what they may do about the person. */
export function SwordsButton({ onClick }: { readonly onClick: () => void }) {
  return (
    <Tooltip text="Mod View" placement="Above">
      <BandButton label="Mod View" icon="Swords" onClick={() => onClick()} />
    </Tooltip>
  );
}

import { Button } from "../../common/controls/buttons/button.tsx";
import styles from "./find-button.module.css";

interface FindButtonProps {
  readonly onOpen: () => void;
}

/** Opens the quick switcher from the head of the Home list. */
export function FindButton({ onOpen }: FindButtonProps) {
  return (
    <Button kind="Secondary" type="button" onClick={() => onOpen()} className={styles.find}>
      Find or start a conversation
    </Button>
  );
}

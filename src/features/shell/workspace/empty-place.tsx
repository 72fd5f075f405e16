import styles from "./empty-place.module.css";

/** A place without a room to show. */
export function EmptyPlace({ name }: { readonly name: string }) {
  return (
    <div className={styles.place}>
      <h2 className={styles.name}>{name}</h2>
      <p className={styles.line}>There are no channels here you can open yet.</p>
    </div>
  );
}

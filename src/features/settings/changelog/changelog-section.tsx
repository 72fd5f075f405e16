/** Stands in for what each version brought. */
export function ChangelogSection(_: { readonly text: string }) {
  return null;
}

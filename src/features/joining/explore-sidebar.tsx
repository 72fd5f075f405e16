/** Stands in for the list beside the Explore page. */
export function ExploreSidebar() {
  return null;
}

/** A program's path as the "Exec" key of a desktop entry takes it: quoted for that key, and then escaped as its texts are. */
export function quotedForExec(program: string): string {
  // A line break would end the entry's line and let the rest of the path stand as a key of its own.
  if (/[\n\r]/.test(program)) throw new Error("the program's path holds a line break");
  const quoted = program.replaceAll(/["`$\\]/g, "\\$&").replaceAll("%", "%%");
  return `"${quoted.replaceAll("\\", "\\\\")}"`;
}

/**
 * Makes a call, and once it is `overdue` another one beside it: the first, or its answer, may be lost on the way. Or the
 * homeserver takes long: it would begin anew with one that took the other's place. Gives what is answered first.
 */
export async function besideItself<Answer>(
  call: () => Promise<Answer>,
  overdue: (settled: AbortSignal) => Promise<void>,
  again: () => Promise<Answer>,
): Promise<Answer> {
  const first = call();
  const settled = new AbortController();
  const settle = (): void => settled.abort();
  first.then(settle, settle);
  await overdue(settled.signal);
  if (settled.signal.aborted) return first;
  return Promise.any([first, again()]).catch(({ errors: [error] }) => Promise.reject(error));
}

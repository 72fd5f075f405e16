/** A field that a record of its kind must have; `failure` says what lacks it. */
export function demanded<Value>(value: Value | undefined, failure: string): Value {
  if (value === undefined) throw new Error(failure);
  return value;
}

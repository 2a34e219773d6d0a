/** Copies an object without its undefined fields. */
export const withoutAbsent = <Value extends object>(record: Value): Value =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as Value

/** Like `withoutAbsent`, but undefined when no field is left. */
export function presentOrNone<Value extends object>(record: Value | undefined): Value | undefined {
  const present = record && withoutAbsent(record)
  return present && Object.keys(present).length > 0 ? present : undefined
}

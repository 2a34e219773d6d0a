/** The record without the fields that are there but have no value. */
export const withoutAbsent = <Value extends object>(record: Value): Value =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as Value

/** The same; undefined when no field has a value. */
export function presentOrNone<Value extends object>(record: Value | undefined): Value | undefined {
  const present = record && withoutAbsent(record)
  return present && Object.keys(present).length > 0 ? present : undefined
}

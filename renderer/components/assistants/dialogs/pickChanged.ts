/** The fields of a record that have another value now. */
export function pickChanged<Fields extends object>(stored: Fields, next: Fields): Partial<Fields> {
  const isChanged = ([name, value]: [string, unknown]) =>
    JSON.stringify(value) !== JSON.stringify(stored[name as keyof Fields])
  return Object.fromEntries(Object.entries(next).filter(isChanged)) as Partial<Fields>
}

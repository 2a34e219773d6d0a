/** News of what is stored replace only what nobody has touched: people go on to the next field while one is being saved. */
export function keepTyped<Drafts extends Record<keyof Drafts, string>>(
  typed: Drafts,
  before: Drafts,
  now: Drafts,
): Drafts {
  const names = Object.keys(now) as (keyof Drafts)[]
  return Object.fromEntries(
    names.map((name) => [name, typed[name] === before[name] ? now[name] : typed[name]]),
  ) as unknown as Drafts
}

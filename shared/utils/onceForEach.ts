/**
 * Caches a function's result for each object while that exists: lists compute the same for every entry at each
 * keystroke of a search.
 */
export function onceForEach<Entry extends object, Answer>(
  ask: (entry: Entry) => Answer,
): (entry: Entry) => Answer {
  const answers = new WeakMap<Entry, Answer>()
  return (entry) => {
    if (!answers.has(entry)) answers.set(entry, ask(entry))
    return answers.get(entry) as Answer
  }
}

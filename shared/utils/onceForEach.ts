/** Keeps each answer as long as what it was asked about: lists ask the same of every entry with every letter of a search. */
export function onceForEach<Entry extends object, Answer>(
  ask: (entry: Entry) => Answer,
): (entry: Entry) => Answer {
  const answers = new WeakMap<Entry, Answer>()
  return (entry) => {
    if (!answers.has(entry)) answers.set(entry, ask(entry))
    return answers.get(entry) as Answer
  }
}

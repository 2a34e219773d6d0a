/** What a system prompt may leave for the moment of the request: "{{date}}" and so on. */
export const PROMPT_VARIABLES = [
  'date',
  'time',
  'datetime',
  'username',
  'system',
  'language',
  'arch',
  'model_name',
] as const
export type PromptVariable = (typeof PROMPT_VARIABLES)[number]

const VARIABLE = new RegExp(`\\{\\{(${PROMPT_VARIABLES.join('|')})\\}\\}`, 'g')

export const containsSupportedVariables = (prompt: string): boolean => prompt.search(VARIABLE) >= 0

/** These give another prompt with every request. */
export const hasVolatilePromptVariables = (prompt: string): boolean => /\{\{(?:date)?time\}\}/.test(prompt)

/** A value is asked for only when the prompt needs it. */
export function fillPromptVariables(prompt: string, valueOf: (variable: PromptVariable) => string): string {
  return prompt.replace(VARIABLE, (_, variable: PromptVariable) => valueOf(variable))
}

/** Date and time as the system's own language writes them; pages name it, since theirs may know English alone. */
export function describeMoment(
  now: Date,
  systemLanguage?: string,
): Record<'date' | 'time' | 'datetime', string> {
  const day = { weekday: 'short', year: 'numeric', month: 'numeric', day: 'numeric' } as const
  return {
    date: now.toLocaleDateString(systemLanguage, day),
    time: now.toLocaleTimeString(systemLanguage),
    datetime: now.toLocaleString(systemLanguage, {
      ...day,
      hour: 'numeric',
      minute: 'numeric',
      second: 'numeric',
    }),
  }
}

/** Variables that a system prompt may contain, as in "{{date}}"; they are filled in with each request. */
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

/** Whether the prompt contains the time: it then differs with every request and can't be cached. */
export const hasVolatilePromptVariables = (prompt: string): boolean => /\{\{(?:date)?time\}\}/.test(prompt)

/** Fills in the variables; `valueOf` is called only for those that the prompt contains. */
export function fillPromptVariables(prompt: string, valueOf: (variable: PromptVariable) => string): string {
  return prompt.replace(VARIABLE, (_, variable: PromptVariable) => valueOf(variable))
}

/** Date and time in the system's format. Pages pass `systemLanguage`, since their own default may be English. */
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

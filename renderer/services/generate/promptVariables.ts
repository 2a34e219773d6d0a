import { describeMoment, fillPromptVariables, type PromptVariable } from '@shared/ai/promptVariables'

import { resolveLanguage } from '@renderer/i18n'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { preferenceService } from '@renderer/services/PreferenceService'

const logger = loggerService.withContext('promptVariables')

const SYSTEM_NAMES = { darwin: 'mac', win32: 'windows', linux: 'linux' } as const

interface Source {
  read: () => string | Promise<string>
  /** In the prompt when the value can't be had. */
  fallback: string
  complaint: string
}

/** What needs asking; the others are known. */
const SOURCES: Partial<Record<PromptVariable, Source>> = {
  username: {
    read: () => preferenceService.get('app.user.name'),
    fallback: 'Unknown Username',
    complaint: 'Failed to get username:',
  },
  system: {
    read: () => SYSTEM_NAMES[window.runtime.process.platform],
    fallback: 'Unknown System',
    complaint: 'Failed to get system type:',
  },
  language: {
    read: async () => resolveLanguage(await preferenceService.get('app.language')),
    fallback: 'Unknown System Language',
    complaint: 'Failed to get language:',
  },
  arch: {
    read: async () => (await ipcApi.request('app.get_info')).arch,
    fallback: 'Unknown Architecture',
    complaint: 'Failed to get architecture:',
  },
}

/** Fills in "{{date}}" and the like; each is asked for only when the prompt needs it. */
export async function replacePromptVariables(prompt: string, modelName?: string): Promise<string> {
  if (typeof prompt !== 'string') {
    logger.warn('User system prompt is not a string:', prompt)
    return prompt
  }
  const values: Partial<Record<PromptVariable, string>> = {
    ...describeMoment(new Date(), navigator.language),
    ...(modelName && { model_name: modelName }),
  }
  const asked = Object.entries(SOURCES).filter(([name]) => prompt.includes(`{{${name}}}`))
  await Promise.all(
    asked.map(async ([name, source]) => {
      values[name as PromptVariable] = await readValue(source)
    }),
  )
  return fillPromptVariables(prompt, (name) => values[name] ?? `{{${name}}}`)
}

async function readValue({ read, fallback, complaint }: Source): Promise<string> {
  try {
    return (await read()) || fallback
  } catch (error) {
    logger.error(complaint, error)
    return fallback
  }
}

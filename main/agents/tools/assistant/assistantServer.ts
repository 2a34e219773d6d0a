import { z } from 'zod'

import { parseUniqueModelId, UniqueModelIdSchema } from '@shared/data/model'
import { isDataApiError } from '@shared/data/api/errors'
import { appLanguageOptions } from '@shared/data/preference/languages'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { createToolServer, defineTool } from '../../../ai/tools/toolServer'
import { application } from '../../../core/application'
import { PROGRAM_NAME, PROGRAM_VERSION } from '../../../core/program'
import { modelService } from '../../../data/model/ModelService'
import { createAgent } from '../../createAgent'
import type { SessionContext } from '../../settings/SessionContext'
import { diagnoseTool } from './diagnose'
import { getManifestNavigationRoutes, isAllowedNavigationPath, readProductManifest } from './productManifest'

/** For the agent that explains the application itself. */
export const createAssistantServer = ({ agent }: SessionContext) =>
  createToolServer('assistant', [
    navigate,
    diagnoseTool,
    productInfo,
    applySetting,
    createAgentTool(agent.model ?? undefined),
  ])

const navigate = defineTool({
  name: 'navigate',
  description:
    'Offer the user a link to a page of the application. It opens nothing by itself. The pages are listed in product_info, section "routes".',
  input: z.object({
    path: z.string().min(1).describe('Such as "/settings/provider"'),
    query: z.record(z.string(), z.unknown()).optional(),
  }),
  async call({ path, query = {} }) {
    const wanted = path.startsWith('/') ? path : `/${path}`
    if (!isAllowedNavigationPath(wanted, getManifestNavigationRoutes(await readProductManifest()))) {
      throw new Error(`Blocked navigation to disallowed route: ${wanted}`)
    }
    const texts = Object.entries(query).filter(
      (entry): entry is [string, string] => typeof entry[1] === 'string',
    )
    const search = new URLSearchParams(texts).toString()
    return `Navigate link created: ${wanted}${search && `?${search}`}`
  },
})

const productInfo = defineTool({
  name: 'product_info',
  description:
    'What the application can do and where: the one source for its features and pages. Without a `section` it lists the sections; "all" gives everything.',
  input: z.strictObject({
    source: z.literal('manifest'),
    section: z.string().regex(/\S/).optional(),
  }),
  async call({ section }) {
    const manifest = await readProductManifest()
    const head = { runtimeVersion: PROGRAM_VERSION, manifestVersion: manifest.package.version }
    if (section === undefined) {
      const sections = Object.keys(manifest).filter((key) => key !== 'schemaVersion')
      return JSON.stringify({ ...head, sections })
    }
    if (section === 'all') return JSON.stringify({ ...head, section, manifest })
    if (!Object.hasOwn(manifest, section)) throw new Error(`Unknown product manifest section: ${section}`)
    return JSON.stringify({ ...head, section, data: manifest[section] })
  },
})

// ---- settings -------------------------------------------------------------------------------------------

const preferences = () => application.get('PreferenceService')

/** Nothing here holds a key, a path or a proxy. */
const SETTINGS = {
  theme_mode: {
    allowed: ['light', 'dark', 'system'],
    apply: (value) => preferences().set('ui.theme_mode', value as 'system'),
  },
  language: {
    allowed: appLanguageOptions.map(({ value }): string => value),
    apply: (value) => preferences().set('app.language', value as 'en-US'),
  },
  zoom: {
    allowed: '0.8 0.9 1 1.1 1.2 1.3 1.4 1.5'.split(' '),
    apply: (value) => preferences().set('app.zoom_factor', Number(value)),
  },
} satisfies Record<string, { allowed: string[]; apply(value: string): Promise<void> }>

const describeSettings = Object.entries(SETTINGS)
  .map(([name, { allowed }]) => `${name} (${allowed.join(', ')})`)
  .join('; ')

const applySetting = defineTool({
  name: 'apply_setting',
  description: `Change a setting for the user. These can be changed: ${describeSettings}. For others offer a link to their page.`,
  input: z.object({
    setting: z.enum(Object.keys(SETTINGS) as (keyof typeof SETTINGS)[]),
    value: z.string().min(1),
  }),
  async call({ setting, value }) {
    const { allowed, apply } = SETTINGS[setting]
    if (!allowed.includes(value)) {
      throw new Error(
        `Value '${value}' is not valid for setting '${setting}'. Allowed: ${allowed.join(', ')}`,
      )
    }
    await apply(value)
    return `The setting "${setting}" is now "${value}".`
  },
})

// ---- agents ---------------------------------------------------------------------------------------------

const createAgentTool = (defaultModel: string | undefined) =>
  defineTool({
    name: 'create_agent',
    description:
      'Create an agent for the user, when they want one. It works in a folder that they choose later.',
    input: z.object({
      name: z.string().trim().min(1),
      instructions: z.string().trim().min(1).describe('Who it is and how it works'),
      model: z.string().trim().default('').describe('As "providerId::modelId"; "" for your own'),
      description: z.string().trim().default(''),
    }),
    async call({ name, instructions, model: given, description }) {
      const id = given || defaultModel
      if (!id) throw new Error("'model' is required when no default model is configured")
      const model = UniqueModelIdSchema.safeParse(id)
      if (!model.success) throw new Error(`'model' must be in the form "providerId::modelId" (got "${id}")`)
      assertModelIsKnown(model.data)
      try {
        const agent = await createAgent({
          type: 'claude-code',
          name,
          instructions,
          model: model.data,
          ...(description && { description }),
          configuration: { permission_mode: 'default', max_turns: 100, env_vars: {} },
        })
        return `Agent created. id=${agent.id}, name=${agent.name}, model=${agent.model}. Query product_info for the current Agents route, then use navigate to open it.`
      } catch (cause) {
        throw new Error(`Failed to create agent: ${getErrorMessage(cause)}`, { cause })
      }
    },
  })

function assertModelIsKnown(model: string): void {
  const { providerId, modelId } = parseUniqueModelId(model)
  try {
    modelService.getByKey(providerId, modelId)
  } catch (cause) {
    if (!isDataApiError(cause) || cause.code !== 'NOT_FOUND') throw cause
    throw new Error(`Model is not configured in ${PROGRAM_NAME}: ${model}`, { cause })
  }
}

import { z } from 'zod'

import { CODE_CLI_TOOL_PRESETS } from '@shared/data/codingTool'
import { PRESETS_BINARY_TOOLS } from '@shared/data/binary'

import { defineTool, type ServerTool } from '../../ai/tools/toolServer'
import { application } from '../../core/application'

const manager = () => application.get('BinaryManager')

/** Command-line programs that stay, for the person and all their agents. */
export const CLI_TOOLS: readonly ServerTool[] = [
  defineTool({
    name: 'cli_list',
    description:
      'List the command-line programs that Vorelith knows, with the path and version of those that are there.',
    input: z.object({}),
    async call() {
      const custom = application.get('PreferenceService').get('feature.binary.tools')
      const names = [
        ...PRESETS_BINARY_TOOLS.map(({ name }) => name),
        ...CODE_CLI_TOOL_PRESETS.map(({ executable }) => executable),
        ...custom.map(({ name }) => name),
      ]
      const snapshots = Object.values(await manager().getToolSnapshots(names))
      return JSON.stringify(snapshots.map(({ name, availability }) => ({ name, ...availability })))
    },
  }),
  defineTool({
    name: 'cli_search',
    description:
      'Search the registry of command-line programs by name. Install one of the results with `cli_install`.',
    input: z.object({ query: z.string().min(1).describe('A part of the name') }),
    async call({ query }) {
      const found = await manager().searchRegistry(query)
      return found.length > 0 ? JSON.stringify(found) : `No program is called like "${query}".`
    },
  }),
  defineTool({
    name: 'cli_install',
    description:
      'Install a command-line program for the user and all agents. It can be run by its name afterwards. The user is asked first.',
    input: z.object({
      name: z.string().min(1).describe('The name of its command'),
      tool: z
        .string()
        .optional()
        .describe(
          'What to install, as `cli_search` names it, or a package such as "npm:prettier"; not for programs that `cli_list` names',
        ),
      version: z.string().optional(),
    }),
    async call({ name, tool, version }) {
      if (tool) await manager().addCustomTool({ name, tool, ...(version && { requestedVersion: version }) })
      else await manager().installByName(name, version)
      const { availability, operation } = await manager().getToolSnapshot(name)
      if (operation?.status === 'failed') throw new Error(operation.error)
      return `${name} is installed: ${JSON.stringify(availability)}`
    },
  }),
]

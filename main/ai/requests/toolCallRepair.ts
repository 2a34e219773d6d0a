import { InvalidToolInputError, jsonSchema, Output, type ToolCallRepairFunction, type ToolSet } from 'ai'

import { serializeError } from '@shared/ai/serializedError'

import { loggerService } from '../../core/logger'
import type { AiPlugin } from '../core/plugins'
import { createExecutor } from '../core/RuntimeExecutor'
import type { SdkConfig } from '../providers/providerSettings'

const logger = loggerService.withContext('ToolCallRepair')

/** Lets the model put the arguments of a tool call right that don't fit the tool. Never fails. */
export function createAiRepair({
  providerId,
  providerSettings,
  modelId,
  getUsagePlugins = () => [],
}: Pick<SdkConfig, 'providerId' | 'providerSettings' | 'modelId'> & {
  /** So that this call is counted as well. */
  getUsagePlugins?: () => readonly AiPlugin[]
}): ToolCallRepairFunction<ToolSet> {
  return async ({ toolCall, error, inputSchema, abortSignal }) => {
    if (!InvalidToolInputError.isInstance(error)) return null
    const { toolName, toolCallId, input } = toolCall
    // Half a file must not be written as if it were the whole.
    if (isCutOff(input)) return null
    try {
      const schema = await inputSchema({ toolName })
      const executor = await createExecutor(providerId, providerSettings, getUsagePlugins())
      const { output } = await executor.generateText({
        model: modelId,
        prompt: [
          'The previous tool call had invalid arguments. Produce a corrected JSON object that matches the schema, preserving the original intent.',
          '',
          `Tool: ${toolName}`,
          `Original arguments: ${typeof input === 'string' ? input : JSON.stringify(input)}`,
          `Validation error: ${error.message}`,
          // Many services take no schema beside the text.
          `JSON schema: ${JSON.stringify(schema)}`,
        ].join('\n'),
        output: Output.object({ schema: jsonSchema(schema) }),
        abortSignal,
      })
      if (!output) {
        logger.warn('AI repair returned no structured output', { toolName, toolCallId })
        return null
      }
      logger.info('Repaired tool call via AI', { toolName, toolCallId })
      return { ...toolCall, input: JSON.stringify(output) }
    } catch (failure) {
      logger.warn('AI repair generateText failed', serializeError(failure), { toolName, toolCallId })
      return null
    }
  }
}

/** Whether a text or a bracket is still open at the end. Other faults, such as a comma too many, can be put right. */
function isCutOff(input: unknown): boolean {
  if (typeof input !== 'string') return false
  // The last text may have no end, and must not be searched again from each quote in it.
  const outside = input.replaceAll(/"[^"\\]*(?:\\[^][^"\\]*)*(?:"|(\\?$))/g, (_, end?: string) =>
    end === undefined ? '' : '"',
  )
  const count = (signs: RegExp) => outside.match(signs)?.length ?? 0
  return !input.trim() || outside.includes('"') || count(/[{[]/g) > count(/[}\]]/g)
}

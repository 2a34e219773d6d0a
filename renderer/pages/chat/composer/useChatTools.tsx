import { isSupportedToolUse, type Model } from '@shared/data/model'
import { useCallback, useMemo } from 'react'

import { useComposerFileCapabilities } from '@renderer/components/composer/attachments/useComposerFileCapabilities'
import type { ComposerEditor } from '@renderer/components/composer/editor/ComposerEditor'
import { useAssistantSwitches } from '@renderer/components/composer/tools/useAssistantSwitches'
import { useAttachmentTool } from '@renderer/components/composer/tools/useAttachmentTool'
import { useKnowledgeTool } from '@renderer/components/composer/tools/useKnowledgeTool'
import { useMcpTool } from '@renderer/components/composer/tools/useMcpTool'
import { useNotesTool } from '@renderer/components/composer/tools/useNotesTool'
import { usePromptsTool } from '@renderer/components/composer/tools/usePromptsTool'
import { useAssistant } from '@renderer/hooks/assistants'
import { useProviders } from '@renderer/hooks/providers'

const NONE: readonly string[] = []

/** What can be brought into a message of a chat, and what its assistant may do. */
export function useChatTools(
  editor: ComposerEditor,
  assistantId: string | null | undefined,
  /** Those that answer in place of the assistant's own. */
  models: readonly Model[],
) {
  const { assistant, model, updateAssistant, updateAssistantSettings } = useAssistant(assistantId)
  const provider = useProviders().providers.find(({ id }) => id === model?.providerId)
  const { supportedExts } = useComposerFileCapabilities(
    useMemo(() => ({ models, fallbackModel: model }), [models, model]),
  )
  const { tool: knowledge, resolveKnowledgeBase } = useKnowledgeTool({
    editor,
    configuredIds: assistant?.knowledgeBaseIds,
    isAvailable: Boolean(assistant && model && isSupportedToolUse(model)),
  })
  const attachment = useAttachmentTool(supportedExts)
  const prompts = usePromptsTool()
  const notes = useNotesTool()
  const switches = useAssistantSwitches({ assistant, model, provider, onChange: updateAssistantSettings })
  const changeServers = useCallback(
    (mcpServerIds: string[]) => updateAssistant({ mcpServerIds }),
    [updateAssistant],
  )
  const mcp = useMcpTool({
    owner: assistant && { kind: 'assistant', id: assistant.id },
    mode: assistant ? assistant.settings.mcpMode : 'disabled',
    serverIds: assistant?.mcpServerIds ?? NONE,
    onChange: changeServers,
  })
  const tools = useMemo(
    () => [attachment, knowledge, ...switches, prompts, notes, mcp],
    [attachment, knowledge, switches, prompts, notes, mcp],
  )
  return { tools, supportedExts, resolveKnowledgeBase }
}

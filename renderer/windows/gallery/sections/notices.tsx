import { CitationsList } from '@renderer/components/message/notices/CitationsList'
import { CompactBlock } from '@renderer/components/message/notices/CompactBlock'
import { CompactionAnchorBlock } from '@renderer/components/message/notices/CompactionAnchorBlock'
import { MissingToolsBlock } from '@renderer/components/message/notices/MissingToolsBlock'
import { ConversationResetBlock } from '@renderer/components/message/notices/ConversationResetBlock'
import { MessageTranslate } from '@renderer/components/message/notices/MessageTranslate'

import { Example, type GallerySection } from '../section'

const sources = ['visitlisboa.com', 'cp.pt', 'parquesdesintra.pt', 'cascais.pt'].map((host, index) => ({
  number: index + 1,
  url: `https://www.${host}/`,
  title: host,
  showFavicon: true,
  type: 'websearch' as const,
}))

const Examples = () => (
  <div className="flex max-w-3xl flex-col gap-6">
    <Example title="Older messages are being put into fewer words" className="flex-col items-stretch">
      <CompactionAnchorBlock data={{ status: 'compacting', phase: 'agent-session' }} />
      <CompactionAnchorBlock data={{ status: 'compacting', phase: 'in-loop' }} />
    </Example>
    <Example title="They have been" className="flex-col items-stretch">
      <CompactionAnchorBlock
        data={{ status: 'done', phase: 'agent-session', preTokens: 52_000, postTokens: 9000 }}
      />
      <CompactionAnchorBlock data={{ status: 'done', phase: 'agent-session' }} />
      <CompactionAnchorBlock
        data={{ status: 'done', phase: 'in-loop', preTokens: 52_000, postTokens: 9000 }}
      />
      <CompactionAnchorBlock
        data={{ status: 'failed', phase: 'in-loop', reason: 'Your account has no credit left.' }}
      />
    </Example>
    <Example title="An MCP server was missing">
      <MissingToolsBlock serverName="Files" />
    </Example>
    <Example title="Their summary">
      <CompactBlock id="compact" content="Ana plans a **walk near Lisbon** with her son." />
    </Example>
    <Example title="A new beginning">
      <ConversationResetBlock />
    </Example>
    <Example title="A translation, waiting and there" className="flex-col items-stretch">
      <MessageTranslate block={{ id: 'waiting', status: 'streaming', content: '' }} />
      <MessageTranslate
        block={{ id: 'there', status: 'success', content: 'Apanhe o comboio para **Cascais**.' }}
      />
    </Example>
    <Example title="Sources">
      <CitationsList citations={sources} />
    </Example>
  </div>
)

export default { title: 'Message notices', group: 'Content', Examples } satisfies GallerySection

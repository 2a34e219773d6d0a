import type { ComposerToken } from '@renderer/components/composer/document/composerToken'
import { ComposerTokenView } from '@renderer/components/composer/tokens/ComposerTokenView'

import { Example, type GallerySection } from '../section'

const TOKENS: ComposerToken[] = [
  { id: '1', kind: 'skill', label: 'Poet', description: 'Writes verses' },
  { id: '2', kind: 'link', label: 'Link', promptText: 'https://www.example.com/docs/' },
  { id: '3', kind: 'folder', label: 'project', promptText: '/home/ann/project' },
  { id: '4', kind: 'quote', label: 'A quotation', promptText: '> What was said before' },
  { id: '5', kind: 'knowledge', label: 'Recipes' },
  { id: '6', kind: 'promptVariable', label: 'Topic' },
  {
    id: 'file:a',
    kind: 'file',
    label: 'report.pdf',
    payload: { type: 'document', ext: '.pdf', size: 12_345 },
  },
  { id: 'file:b', kind: 'file', label: 'table.xlsx', payload: { type: 'document', ext: '.xlsx' } },
]

const Tokens = (props: { readOnly?: boolean; onRemove?: () => void }) => (
  <p className="max-w-xl leading-loose">
    Look at{' '}
    {TOKENS.map((token) => (
      <span key={token.id}>
        <ComposerTokenView token={token} {...props} /> and{' '}
      </span>
    ))}
    nothing else.
  </p>
)

export default {
  title: 'Tokens in messages',
  group: 'Content',
  Examples: () => (
    <>
      <Example title="In a message that was sent">
        <Tokens readOnly />
      </Example>
      <Example title="While it is written" note="The picture turns into the button that removes the token.">
        <Tokens onRemove={() => {}} />
      </Example>
    </>
  ),
} satisfies GallerySection

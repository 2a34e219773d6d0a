import type { MessagePart } from '@shared/data/message'

import { call, Message, text, thought } from '../sampleMessages'
import { Example, type GallerySection } from '../section'

const plan =
  'They ask for a walk near Lisbon that a child can manage. Sintra is steep in parts. The coast at Cascais is flat and has a train.'
const answer = `**Cascais to Boca do Inferno** is the walk I would choose: flat, two kilometres each way, with the sea beside you.

- Trains leave Cais do Sodré every 20 minutes and take 40.
- There is shade only in the park, so go in the morning.

If you want woods instead, take the lower garden of Monserrate in Sintra.`
const steps = [
  thought(plan, 7000),
  call('web_search', 'output-available', { query: 'flat walks near Lisbon with children' }),
  call(
    'mcp__weather__forecast',
    'output-error',
    { name: 'Cascais' },
    { errorText: 'The service did not answer within 30 seconds.' },
  ),
]
function Answers() {
  return (
    <>
      <Example title="A question and its answer" className="flex-col items-start">
        <Message
          role="user"
          parts={[text('A walk near Lisbon that a six-year-old can manage?\nNot too far from a train.')]}
        />
        <Message
          parts={[...steps, text(answer)]}
          stats={{ runtimeTiming: { startedAt: 0, completedAt: 25_000, spans: [] } }}
        />
      </Example>
      <Example title="The same, with the work on it unfolded">
        <Message isUnfolded parts={[...steps, text(answer)]} />
      </Example>
      <Example title="Several runs of steps, the last one going on">
        <Message
          isUnfolded
          status="pending"
          parts={[
            ...steps,
            text('The weather has to wait. I look for trains.'),
            ...steps.slice(0, 2),
            call('web_fetch', 'input-available', { url: 'https://www.cp.pt' }),
          ]}
        />
      </Example>
      <Example title="Thoughts alone" className="flex-col items-start">
        <Message parts={[thought(plan, 7000), text('Take the train to Cascais and walk along the sea.')]} />
      </Example>
    </>
  )
}

const stages: [title: string, parts: MessagePart[]][] = [
  ['Nothing has come yet', []],
  ['Thinking', [thought(plan)]],
  ['Using a tool', [...steps, call('web_fetch', 'input-available', { url: 'https://example.org' })]],
  ['Writing', [thought(plan, 7000), text('Take the train to', 'streaming')]],
]

function Examples() {
  return (
    <>
      <Answers />
      {stages.map(([title, parts]) => (
        <Example key={title} title={title}>
          <Message status="pending" parts={parts} />
        </Example>
      ))}
      <Example title="A tool that asks first">
        <Message
          status="pending"
          parts={[
            thought(plan, 7000),
            call(
              'mcp__files__delete_file',
              'approval-requested',
              { path: '/home/ana/walks.md' },
              { approval: { id: 'a' } },
            ),
          ]}
        />
      </Example>
      <Example title="Stopped">
        <Message status="paused" parts={[thought(plan, 7000)]} />
      </Example>
    </>
  )
}

export default { title: 'Messages', group: 'Content', Examples } satisfies GallerySection

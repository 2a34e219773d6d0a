import { useEffect, useState } from 'react'

import { Button } from '@renderer/components/kit'
import { ChatMarkdown } from '@renderer/components/message/markdown/ChatMarkdown'

import { Example, type GallerySection } from '../section'

const answer = `A queue that **never loses a job** needs three things:

1. Write the job down before you answer.
2. Take it with a *lease*, so that a worker that dies gives it back:

   \`\`\`sql
   UPDATE jobs SET leased_until = now() + interval '30 s'
   WHERE id = (SELECT id FROM jobs WHERE leased_until < now() LIMIT 1)
   RETURNING *
   \`\`\`
3. Make every job safe to run twice.

| Failure | What happens |
| --- | --- |
| Worker dies | The lease ends, another takes over |
| Database restarts | Nothing is lost |

With a failure rate of $p$ and $n$ tries, $$P(\\text{lost}) = p^n$$ which for $p = 0.01$ and $n = 3$ is one in a million. See [the long version](https://example.com/queues).
`

/** Arrives in pieces of uneven size at uneven times, as a model sends them. */
function Answer() {
  const [length, setLength] = useState(0)
  useEffect(() => {
    if (length === answer.length) return
    const more = () => setLength(Math.min(answer.length, length + 1 + Math.floor(Math.random() * 24)))
    const timer = setTimeout(more, Math.random() < 0.05 ? 600 : 60)
    return () => clearTimeout(timer)
  }, [length])
  const status = length < answer.length ? 'streaming' : 'success'
  return <ChatMarkdown block={{ id: 'live', status, content: answer.slice(0, length) }} />
}

function Examples() {
  const [run, setRun] = useState(0)
  return (
    <Example title="While it comes" className="flex-col items-stretch text-base">
      <Button variant="outline" className="self-start" onClick={() => setRun(run + 1)}>
        {run === 0 ? 'Ask' : 'Ask again'}
      </Button>
      {run > 0 && <Answer key={run} />}
    </Example>
  )
}

export default { title: 'Answers as they come', group: 'Content', Examples } satisfies GallerySection

import { expect, it } from 'vitest'

import { EventLoopLagSampler, formatPhaseProfile } from './phaseProfile'

it('reports who started when, and what blocked the thread', async () => {
  const epoch = performance.now()
  const sampler = new EventLoopLagSampler()
  sampler.start(epoch)
  await new Promise((resolve) => setTimeout(resolve, 10))
  const blockedUntil = performance.now() + 40
  while (performance.now() < blockedUntil);
  const lag = sampler.stop()
  expect(lag.maxLag).toBeGreaterThan(30)
  expect(lag.maxLag).toBe(Math.max(...lag.spikes.map((spike) => spike.lag)))

  const span = (name: string, startOffset: number, duration: number) => ({
    name,
    startOffset,
    endOffset: startOffset + duration,
    duration,
  })
  const report = formatPhaseProfile(
    'whenReady',
    [span('Late', 12.34, 1), span('EarlyServiceWithARatherLongName', 0, 100)],
    { spikes: [{ at: 3.21, lag: 45.67 }], fires: 7, totalLag: 50, maxLag: 45.67, span: 113.3 },
    10,
  )
  expect(report.split('\n')).toEqual([
    '[Diagnostics] whenReady — service spans (sorted by start offset)',
    '  EarlyServiceWithARatherLongName  start=     0.0ms  end=   100.0ms  dur=   100.0ms',
    '  Late                             start=    12.3ms  end=    13.3ms  dur=     1.0ms',
    '[Diagnostics] whenReady — event-loop lag: totalLag=50.0ms maxLag=45.7ms fires=7 span=113.3ms (spikes >10ms: 1)',
    '  blocked=    45.7ms  starting at offset=     3.2ms',
  ])
})

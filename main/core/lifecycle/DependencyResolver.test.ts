import { describe, expect, it } from 'vitest'

import { CircularDependencyError, DependencyResolver } from './DependencyResolver'
import { type GraphNode, Phase } from './types'

const resolver = new DependencyResolver()

/** `nodes('a', 'b: a c', 'c!5')`: b depends on a and c, c has priority 5. */
function nodes(...texts: string[]): GraphNode[] {
  return texts.map((text) => {
    const [head = '', dependencies = ''] = text.split(':')
    const [name = '', priority] = head.split('!')
    return {
      name,
      dependencies: dependencies.split(' ').filter(Boolean),
      phase: Phase.WhenReady,
      priority: priority === undefined ? undefined : Number(priority),
    }
  })
}

describe('start order', () => {
  it.each([
    ['nothing', [], []],
    ['a chain', ['a: b', 'b: c', 'c'], [['c'], ['b'], ['a']]],
    ['priorities', ['five!5', 'none', 'zero!0', 'other'], [['zero', 'five', 'none', 'other']]],
    ['a dependency beyond the list', ['a: elsewhere', 'b'], [['a', 'b']]],
    ['a dependency named twice', ['a: b b', 'b'], [['b'], ['a']]],
    ['priority within a layer only', ['late!0: base', 'base!200'], [['base'], ['late']]],
  ])('%s', (_title, graph, layers) => {
    expect(resolver.resolveLayered(nodes(...graph))).toEqual(layers)
    expect(resolver.resolve(nodes(...graph))).toEqual(layers.flat())
  })

  it('queues what one service releases behind the others', () => {
    expect(resolver.resolve(nodes('a', 'b', 'urgent!0: a'))).toEqual(['a', 'b', 'urgent'])
  })

  it.each([
    [['a: b', 'b: c', 'c: a'], 'a -> b -> c -> a'],
    [['free', 'x: x'], 'x -> x'],
  ])('names the cycle of %j', (graph, cycle) => {
    const message = `Circular dependency detected: ${cycle}`
    expect(() => resolver.resolve(nodes(...graph))).toThrow(message)
    expect(() => resolver.resolveLayered(nodes(...graph))).toThrow(message)
  })

  it('finds what stands above and below a service', () => {
    const graph = nodes('a: b', 'b: c', 'c: elsewhere', 'free')
    expect(resolver.getDependents('c', graph)).toEqual(['b', 'a'])
    expect(resolver.getDependencies('a', graph)).toEqual(['b', 'c', 'elsewhere'])
  })
})

describe('phases', () => {
  const { BeforeReady, Background, WhenReady } = Phase

  it.each([
    [BeforeReady, BeforeReady, BeforeReady],
    [BeforeReady, Background, Background],
    [BeforeReady, WhenReady, WhenReady],
    [Background, BeforeReady, BeforeReady],
    [Background, Background, Background],
    [Background, WhenReady, WhenReady],
    [WhenReady, BeforeReady, WhenReady],
    [WhenReady, Background, WhenReady],
    [WhenReady, WhenReady, WhenReady],
  ])('a %s service that depends on a %s one starts %s', (own, other, adjusted) => {
    const graph: GraphNode[] = [
      { name: 'service', dependencies: ['other'], phase: own },
      { name: 'other', dependencies: [], phase: other },
    ]
    const adjustments = resolver.validateAndAdjustPhases(graph)
    expect(graph[0]!.phase).toBe(adjusted)
    expect(adjustments).toHaveLength(own === adjusted ? 0 : 1)
  })

  it('moves those that depend on a moved service too', () => {
    const graph: GraphNode[] = [
      { name: 'top', dependencies: ['middle'], phase: BeforeReady },
      { name: 'middle', dependencies: ['window'], phase: BeforeReady },
      { name: 'window', dependencies: [], phase: WhenReady },
    ]
    expect(resolver.validateAndAdjustPhases(graph)).toEqual([
      {
        serviceName: 'middle',
        originalPhase: 'beforeReady',
        adjustedPhase: 'whenReady',
        reason: "depends on whenReady service 'window'",
      },
      {
        serviceName: 'top',
        originalPhase: 'beforeReady',
        adjustedPhase: 'whenReady',
        reason: "depends on whenReady service 'middle'",
      },
    ])
  })

  it('ends for services that no phase suits', () => {
    const torn: GraphNode[] = [
      { name: 'torn', dependencies: ['early', 'aside'], phase: BeforeReady },
      { name: 'early', dependencies: [], phase: BeforeReady },
      { name: 'aside', dependencies: [], phase: Background },
    ]
    resolver.validateAndAdjustPhases(torn)
    expect(torn.map(({ phase }) => phase)).toEqual([WhenReady, BeforeReady, Background])

    const circling: GraphNode[] = [
      { name: 'a', dependencies: ['b'], phase: BeforeReady },
      { name: 'b', dependencies: ['c'], phase: Background },
      { name: 'c', dependencies: ['a'], phase: BeforeReady },
    ]
    resolver.validateAndAdjustPhases(circling)
    expect(() => resolver.resolveLayered(circling)).toThrow(CircularDependencyError)
  })
})

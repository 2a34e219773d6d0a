import type { MessageTree } from '@shared/data/message'
import { expect, it } from 'vitest'

import { buildFlowGraph, findNeighbour, type LiveNode } from './flowGraph'

const node = (id: string, parentId: string) =>
  ({ id, parentId, role: 'user', preview: id, status: 'success', createdAt: id }) as LiveNode & object
const tree = {
  rootId: 'root',
  activeNodeId: 'd',
  nodes: [node('a', 'root'), node('b', 'a'), node('c', 'b'), node('e', 'root')],
  siblingsGroups: [{ parentId: 'a', siblingsGroupId: 1, nodes: [node('b', ''), node('d', '')] }],
} as unknown as MessageTree
const placesOf = (live?: LiveNode[]) =>
  buildFlowGraph(tree, live).nodes.map(({ id, x, y }) => `${id} ${x / 236},${y / 184}`)

it('gives every branch a column, also while an answer comes', () => {
  expect(placesOf()).toEqual(['a 0,0', 'b 0,1', 'c 0,2', 'd 1,1', 'e 2,0'])
  expect(placesOf([node('f', 'd')])).toContain('f 1,2')
})

it('marks the way to where the conversation stands', () => {
  const graph = buildFlowGraph(tree, [{ ...node('d', 'a'), status: 'pending', preview: '' }])
  expect(graph.nodes.filter(({ isOnActivePath }) => isOnActivePath).map(({ id }) => id)).toEqual(['a', 'd'])
  expect(graph.byId.get('d')).toMatchObject({ isActive: true, status: 'pending', preview: 'd' })
})

it.each([
  ['a', 'ArrowDown', 'd'],
  ['d', 'ArrowLeft', 'b'],
  ['c', 'ArrowUp', 'b'],
  ['b', 'ArrowRight', 'd'],
  ['a', 'ArrowUp', undefined],
])('leads from %s by %s to %s', (from, key, to) => {
  expect(findNeighbour(buildFlowGraph(tree), from, key)?.id).toBe(to)
})

it('places a conversation of ten thousand messages at once', () => {
  const nodes = Array.from({ length: 10_000 }, (_, at) =>
    node(`${at}`.padStart(5, '0'), `${at - 1}`.padStart(5, '0')),
  )
  const graph = buildFlowGraph({ ...tree, nodes, siblingsGroups: [] } as unknown as MessageTree)
  expect(graph.nodes.at(-1)).toMatchObject({ x: 0, y: 9_999 * 184 })
})

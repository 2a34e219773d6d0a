import { expect, it } from 'vitest'

import { findLinkedNode, type NotesTreeNode, reorderTreeNodes, updateTreeNode } from './noteNodes'

const node = (id: string, children?: NotesTreeNode[]): NotesTreeNode => ({
  id,
  name: id,
  type: children ? 'folder' : 'file',
  treePath: `/${id}`,
  externalPath: `/notes/${id}.md`,
  createdAt: '',
  updatedAt: '',
  ...(children && { children }),
})
const letters = () => ['a', 'b', 'c', 'd'].map((id) => node(id))
const order = (nodes: readonly NotesTreeNode[]) => nodes.map(({ id }) => id).join('')

it('moves notes beside others of their folder, at any depth', () => {
  const cases = [
    ['a', 'c', 'before', 'bacd'],
    ['a', 'c', 'after', 'bcad'],
    ['d', 'b', 'before', 'adbc'],
    ['d', 'b', 'after', 'abdc'],
  ] as const
  for (const [source, target, position, expected] of cases) {
    const tree = [node('x'), node('y', letters())]
    const moved = reorderTreeNodes(tree, source, target, position)
    expect([order(moved[1]!.children!), moved[0] === tree[0]]).toEqual([expected, true])
    expect(reorderTreeNodes(tree, source, 'x', position)).toBe(tree)
  }
})

it('changes one note and leaves all others the same objects', () => {
  const tree = [node('x', letters()), node('y', letters())]
  const changed = updateTreeNode(tree, 'c', (found) => ({ ...found, name: 'new' }))
  expect([changed[0]!.children![2]!.name, changed[0]!.children![1] === tree[0]!.children![1]]).toEqual([
    'new',
    true,
  ])
  expect(updateTreeNode(tree, 'nobody', (found) => ({ ...found }))).toBe(tree)
})

it('follows links to notes that have moved to another folder', () => {
  const tree = [node('/n/folder', [{ ...node('/n/folder/Plan.md'), name: 'Plan' }])]
  for (const path of ['/n/folder/Plan', '/n/Plan.md', '/n/other/Plan'])
    expect(findLinkedNode(tree, path)?.id).toBe('/n/folder/Plan.md')
  expect(findLinkedNode(tree, '/n/folder/Plans.md')).toBeUndefined()
})

import { useState } from 'react'
import { expect, it } from 'vitest'
import { type Locator, page } from 'vitest/browser'

import { renderUi } from '../kit/testing'
import {
  buildGroupedVirtualRows,
  type DragCapabilities,
  type DropPayload,
  findBlockedGroups,
  GroupedSortableVirtualList,
  type GroupedDragData,
  GroupedVirtualList,
} from '.'

const shelves = [
  { group: 'Fruit', items: ['apple', 'pear', 'plum'], header: 'Fruit' },
  { group: 'Roots', items: ['beet', 'carrot'], header: 'Roots', footer: 'more' },
  { group: 'Empty', items: [], header: 'Empty' },
]

it('counts items on over all groups, and leaves out headers that nobody draws', () => {
  const rows = buildGroupedVirtualRows(shelves, false, true)
  expect(rows.map((row) => (row.type === 'item' ? [row.itemIndex, row.itemIndexInGroup] : row.type))).toEqual(
    [[0, 0], [1, 1], [2, 2], [3, 0], [4, 1], 'group-footer'],
  )
})

it('draws only what is in sight of many groups', async () => {
  const groups = Array.from({ length: 500 }, (_, group) => ({
    group,
    header: `Group ${group}`,
    items: Array.from({ length: 10 }, (__, item) => `Item ${group * 10 + item}`),
  }))
  await renderUi(
    <GroupedVirtualList
      groups={groups}
      size={300}
      estimateItemSize={() => 30}
      renderItem={(item) => <div style={{ height: 30 }}>{item}</div>}
      renderGroupHeader={(header) => <h2 style={{ height: 30 }}>{header}</h2>}
    />,
  )
  await expect.element(page.getByText('Item 3', { exact: true })).toBeInViewport()
  expect(page.getByText(/^Item/).all().length).toBeLessThan(20)
})

const dragData = (rowType: 'item' | 'group', groupIndex: number, id = ''): GroupedDragData => {
  const group = { group: groupIndex, groupId: `g${groupIndex}`, groupIndex }
  if (rowType === 'group') return { rowType, ...group }
  return { rowType, ...group, item: id, itemId: id, itemIndex: 0, itemIndexInGroup: 0 }
}
const all: DragCapabilities = { groups: true, items: true, itemSameGroup: true, itemCrossGroup: true }

it.each([
  ['everywhere', all, []],
  ['within its group alone', { ...all, itemCrossGroup: false }, ['g1', 'g2']],
  ['to other groups alone', { ...all, itemSameGroup: false }, ['g0']],
  ['nowhere', { ...all, items: false }, ['g0', 'g1', 'g2']],
])('blocks the groups that a row allowed to go %s cannot enter', (_, capabilities, blocked) => {
  const active = dragData('item', 0, 'a')
  const targets = [dragData('group', 0), active, dragData('group', 1), dragData('item', 2, 'b')]
  expect([...findBlockedGroups(active, targets, { capabilities })]).toEqual(blocked)
})

function Shelves({ capabilities, closed }: { capabilities?: Partial<DragCapabilities>; closed?: string }) {
  const [moves, setMoves] = useState<DropPayload[]>([])
  return (
    <div style={{ width: 300 }}>
      <GroupedSortableVirtualList
        groups={shelves}
        size={400}
        estimateItemSize={() => 30}
        getGroupId={(group) => group}
        getItemId={(item) => item}
        dragCapabilities={capabilities}
        canDropItem={({ overGroupId }) => overGroupId !== closed}
        renderItem={(item) => <div style={{ height: 30 }}>{item}</div>}
        renderGroupHeader={(header) => <h2 style={{ height: 30 }}>{header}</h2>}
        renderGroupFooter={(footer) => <div style={{ height: 30 }}>{footer}</div>}
        onMove={(move) => setMoves([...moves, move])}
      />
      <output data-testid="moves">{moves.map(describe).join('; ')}</output>
    </div>
  )
}
const describe = (move: DropPayload) =>
  move.type === 'item'
    ? `${move.activeId} ${move.position} ${move.overId} in ${move.targetGroupId}`
    : `${move.activeGroupId} ${move.sourceIndex}>${move.targetIndex}`

const moves = () => page.getByTestId('moves').element().textContent
const row = (name: string) => page.getByText(name, { exact: true }).first()

/** In small steps, since a drop may come before the last ones were heeded. For 50 ms after a drop the page takes no click, so that none comes from the drop. */
async function drag(from: Locator, to: Locator, y: number) {
  await from.dropTo(to, { steps: 50, sourcePosition: { x: 20, y: 15 }, targetPosition: { x: 20, y } })
  await new Promise((resolve) => setTimeout(resolve, 60))
}

it.each([
  ['above a row', 'plum', 'apple', 5, 'plum before apple in Fruit'],
  ['below a row of another group', 'apple', 'beet', 25, 'apple after beet in Roots'],
  ['to the end of a group by its header', 'apple', 'Roots', 15, 'apple after carrot in Roots'],
  ['into an empty group', 'pear', 'Empty', 15, 'pear before Empty in Empty'],
  ['nowhere when it comes back', 'pear', 'pear', 20, ''],
])('moves an item %s', async (_, from, to, y, expected) => {
  await renderUi(<Shelves />)
  await drag(row(from), row(to), y)
  await expect.poll(moves).toBe(expected)
})

it('leaves an item alone that is dropped on a group that takes none', async () => {
  await renderUi(<Shelves closed="Roots" />)
  await drag(row('apple'), row('beet'), 5)
  await drag(row('apple'), row('plum'), 25)
  await expect.poll(moves).toBe('apple after plum in Fruit')
})

it('moves groups by their headers where that is allowed', async () => {
  const screen = await renderUi(<Shelves />)
  await drag(row('Roots'), row('apple'), 5)
  expect(moves()).toBe('')
  await screen.unmount()
  await renderUi(<Shelves capabilities={{ groups: true }} />)
  await drag(row('Roots'), row('apple'), 5)
  await expect.poll(moves).toBe('Roots 1>0')
})

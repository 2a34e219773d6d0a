import '@renderer/services/testing'

import { Profiler, useCallback, useState } from 'react'
import { describe, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { CommandContextKeyProvider, CommandProvider } from '@renderer/command'

import { renderUi } from '../kit/testing'
import {
  buildResourceListGroups,
  buildResourceListSections,
  findResourceListRevealTarget,
  getResourceTimeBucket,
  ResourceList,
  type ResourceListProviderProps,
  ResourceListUiService,
  sortRankedResourceItems,
  useResourceListActions,
  useResourceListPinnedState,
  useResourceListRowState,
  withSoleGroupLabelHidden,
} from '.'

interface Chat {
  id: string
  shelf: string
}
const chats = (count: number, shelf = 'Shelf'): Chat[] =>
  Array.from({ length: count }, (_, index) => ({ id: `${shelf} ${index}`, shelf }))
const byShelf = ({ shelf }: Chat) => ({ id: shelf, label: shelf })
const idOf = ({ id }: Chat) => id

describe('groups', () => {
  const build = (items: Chat[], state: object = {}) =>
    buildResourceListGroups({
      items,
      groupBy: byShelf,
      collapsedIds: [],
      groupVisibleCounts: {},
      defaultGroupVisibleCount: 5,
      ...state,
    })

  it.each([
    [5, {}, { visibleCount: 5, hasMore: false, canCollapseToDefault: false }],
    [6, {}, { visibleCount: 5, hasMore: true, canCollapseToDefault: false }],
    [6, { Shelf: 6 }, { visibleCount: 6, hasMore: false, canCollapseToDefault: true }],
  ])('of %d items, with %j shown, end as they should', (count, groupVisibleCounts, expected) => {
    expect(build(chats(count), { groupVisibleCounts })[0]).toMatchObject(expected)
  })

  it('stand in the order of their seeds, also empty, and fold where they have a name', () => {
    const groupSeeds = [{ id: 'Empty', label: 'Empty' }]
    const groups = build([...chats(1, ''), ...chats(2)], { groupSeeds, collapsedIds: ['', 'Shelf'] })
    expect(groups.map(({ group, items }) => [group.id, group.count, items.length])).toEqual([
      ['Empty', 0, 0],
      ['', 1, 1],
      ['Shelf', 2, 0],
    ])
  })

  it('fold in sections only where there are several', () => {
    const sectionsOf = (items: Chat[]) =>
      buildResourceListSections({
        items,
        sectionBy: byShelf,
        collapsedIds: ['A'],
        groupVisibleCounts: {},
        defaultGroupVisibleCount: 5,
      }).map(({ collapsed }) => collapsed)
    expect(sectionsOf(chats(2, 'A'))).toEqual([false])
    expect(sectionsOf([...chats(2, 'A'), ...chats(2, 'B')])).toEqual([true, false])
  })

  it('open as far as somebody is led', () => {
    const find = (itemId: string) =>
      findResourceListRevealTarget({
        itemId,
        items: chats(10),
        getItemId: idOf,
        groupBy: byShelf,
        groupVisibleCounts: {},
        defaultGroupVisibleCount: 5,
      })
    expect(find('Shelf 8')).toEqual({ targetGroupId: 'Shelf', targetSectionId: null, visibleCount: 9 })
    expect(find('Shelf 2')).toEqual({ targetGroupId: 'Shelf', targetSectionId: null })
    expect(find('gone')).toBeNull()
  })

  it('have no header when there is one alone', () => {
    const hidden = withSoleGroupLabelHidden(byShelf, chats(2))
    expect(hidden(chats(1)[0]!)).toEqual({ id: 'Shelf', label: '' })
    expect(withSoleGroupLabelHidden(byShelf, [...chats(1), ...chats(1, 'B')])).toBe(byShelf)
  })
})

it.each([
  // 30 December 2026 is a Wednesday; weeks begin on Sunday in en-US.
  ['2026-12-30T00:00:00', 'today'],
  ['2026-12-29T23:59:59', 'yesterday'],
  ['2026-12-27T00:00:00', 'this-week'],
  ['2026-12-26T23:59:59', 'earlier'],
  ['2026-12-31T00:00:00', 'earlier'],
  ['no time', 'earlier'],
  [null, 'earlier'],
])('puts %s under "%s"', (time, bucket) => {
  expect(getResourceTimeBucket(time, '2026-12-30T12:00:00')).toBe(bucket)
})

it('keeps pinned items in the order of their pins', () => {
  const items = ['pin b', 'pin a', 'd', 'c']
  const sorted = sortRankedResourceItems(items, {
    getRank: (item) => (item.startsWith('pin') ? 0 : 1),
    isPinned: (item) => item.startsWith('pin'),
    compareWithinGroup: (a, b) => a.localeCompare(b),
  })
  expect(sorted).toEqual(['pin b', 'pin a', 'c', 'd'])
})

it('tells only the rows and groups that change', () => {
  const ui = new ResourceListUiService()
  const view = (items: Chat[], shown = items) =>
    buildResourceListGroups({
      items,
      groupBy: byShelf,
      collapsedIds: [],
      groupVisibleCounts: {},
      defaultGroupVisibleCount: shown.length,
    })
  const heard: string[] = []
  for (const id of ['Shelf 0', 'Shelf 1', 'Shelf 2']) ui.subscribeRow(id, () => heard.push(id))
  for (const id of ['Shelf', 'Other']) ui.subscribeGroup(id, () => heard.push(id))
  const expectHeard = (...ids: string[]) => expect(heard.splice(0)).toEqual(ids)

  ui.setViewGroups([...view(chats(3)), ...view(chats(1, 'Other'))], idOf)
  expectHeard('Shelf', 'Other')
  ui.setSelectedId('Shelf 0')
  expectHeard('Shelf 0', 'Shelf')
  ui.setSelectedId('Shelf 0')
  ui.setViewGroups([...view(chats(3)), ...view(chats(1, 'Other'))], idOf)
  expectHeard()
  ui.setSelectedId('Shelf 2')
  expectHeard('Shelf 0', 'Shelf 2', 'Shelf')
  expect(ui.getGroupSnapshot('Shelf')).toMatchObject({ selected: true, selectedVisible: true })
  ui.setViewGroups(view(chats(3), chats(1)), idOf)
  expectHeard('Shelf', 'Other')
  expect(ui.getGroupSnapshot('Shelf')).toMatchObject({ selected: true, selectedVisible: false })
  expect(ui.getRowSnapshot('Shelf 1')).toBe(ui.getRowSnapshot('x'))
})

// ---- in a page ------------------------------------------------------------------------------------------------

let drawn: string[] = []

function Row({ chat }: { chat: Chat }) {
  const { renaming } = useResourceListRowState(chat.id)
  const { startRename } = useResourceListActions()
  return (
    <Profiler id={chat.id} onRender={(id) => drawn.push(id)}>
      <ResourceList.Item item={chat} onKeyDown={(event) => event.key === 'F2' && startRename(chat.id)}>
        {renaming ? (
          <ResourceList.RenameField item={chat} />
        ) : (
          <ResourceList.ItemTitle>{chat.id}</ResourceList.ItemTitle>
        )}
      </ResourceList.Item>
    </Profiler>
  )
}

type ListProps = Partial<ResourceListProviderProps<Chat>> & { body?: object }

function List({ body, ...props }: ListProps) {
  const [selectedId, setSelectedId] = useState('Shelf 0')
  const renderItem = useCallback((chat: Chat) => <Row chat={chat} />, [])
  return (
    <CommandContextKeyProvider>
      <CommandProvider>
        <div style={{ height: 300, width: 240 }}>
          <ResourceList.Provider
            variant="topic"
            items={props.items ?? []}
            getItemId={idOf}
            getItemLabel={idOf}
            groupBy={byShelf}
            selectedId={selectedId}
            onSelectItem={setSelectedId}
            groupShowMoreLabel="More"
            groupCollapseLabel="Less"
            {...props}
          >
            <ResourceList.Frame>
              <ResourceList.Search aria-label="Find" />
              <ResourceList.Body renderItem={renderItem} {...body} />
            </ResourceList.Frame>
          </ResourceList.Provider>
        </div>
      </CommandProvider>
    </CommandContextKeyProvider>
  )
}
const row = (name: string) => page.getByRole('treeitem', { name, exact: true })
const many = chats(5000)

it('draws two rows again when another one is selected among thousands', async () => {
  await renderUi(<List items={many} />)
  await expect.element(row('Shelf 0')).toHaveAttribute('aria-selected', 'true')
  drawn = []
  await row('Shelf 2').click()
  await expect.element(row('Shelf 2')).toHaveAttribute('aria-selected', 'true')
  expect(drawn.toSorted()).toEqual(['Shelf 0', 'Shelf 2', 'Shelf 2'])
})

it('is one stop of the keyboard, and reaches rows that are far away', async () => {
  await renderUi(<List items={many} />)
  await userEvent.click(page.getByLabelText('Find'))
  await userEvent.keyboard('{Tab}')
  await expect.element(row('Shelf 0')).toHaveFocus()
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  await expect.element(row('Shelf 2')).toHaveFocus()
  await userEvent.keyboard('{End}')
  await expect.element(row('Shelf 4999')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(row('Shelf 4999')).toHaveAttribute('aria-selected', 'true')
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  await expect.element(page.getByLabelText('Find')).toHaveFocus()

  // Rows leave the page with the focus when they are scrolled away.
  await userEvent.keyboard('{Tab}')
  await expect.element(row('Shelf 4999')).toHaveFocus()
  page.getByRole('tree').element().scrollTop = 0
  await expect.element(row('Shelf 4999')).not.toBeInTheDocument()
  await userEvent.click(page.getByLabelText('Find'))
  await userEvent.keyboard('{Tab}')
  await expect.element(row('Shelf 4999')).toHaveFocus()
})

it('shows the chosen row also when it begins to show rows late', async () => {
  function Late() {
    const [status, setStatus] = useState<'loading' | 'ready'>('loading')
    return (
      <>
        <button onClick={() => setStatus('ready')}>Go on</button>
        <List items={many} selectedId="Shelf 4000" status={status} />
      </>
    )
  }
  await renderUi(<Late />)
  await page.getByText('Go on').click()
  await expect.element(row('Shelf 4000')).toBeInViewport()
})

it('leads from its search to what was found', async () => {
  await renderUi(<List items={many} />)
  await userEvent.click(page.getByLabelText('Find'))
  await userEvent.keyboard('4711{Enter}')
  await expect.element(row('Shelf 4711')).toHaveAttribute('aria-selected', 'true')
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(row('Shelf 4711')).toHaveFocus()
})

it('shows what was found in a folded group', async () => {
  await renderUi(<List items={chats(3)} />)
  await page.getByRole('button', { name: 'Shelf', exact: true }).click()
  await expect.element(row('Shelf 2')).not.toBeInTheDocument()
  await page.getByLabelText('Find').fill('2')
  await expect.element(row('Shelf 2')).toBeVisible()
  await page.getByLabelText('Find').fill('')
  await expect.element(row('Shelf 2')).not.toBeInTheDocument()
})

it('goes to the headers of groups with the arrow keys, which also fold them', async () => {
  await renderUi(<List items={chats(3)} />)
  const header = page.getByRole('treeitem', { name: 'Shelf', exact: true })
  await userEvent.keyboard('{Tab}{Tab}')
  await expect.element(row('Shelf 0')).toHaveFocus()
  await userEvent.keyboard('{ArrowDown}{ArrowLeft}')
  await expect.element(header).toHaveFocus()
  await userEvent.keyboard('{ArrowLeft}')
  await expect.element(row('Shelf 0')).not.toBeInTheDocument()
  await userEvent.keyboard('{ArrowRight}{ArrowDown}')
  await expect.element(row('Shelf 0')).toHaveFocus()
})

it('stores a new name once, and none after Escape', async () => {
  const onRename = vi.fn()
  await renderUi(<List items={chats(3)} onRename={onRename} />)
  const rename = async (keys: string) => {
    ;(row('Shelf 1').element() as HTMLElement).focus()
    await userEvent.keyboard(`{F2}${keys}`)
    await expect.element(row('Shelf 1')).toHaveFocus()
  }
  await rename('Other{Escape}')
  await rename('{Enter}')
  expect(onRename).not.toHaveBeenCalled()
  await rename(' Better {Enter}')
  expect(onRename).toHaveBeenCalledExactlyOnceWith('Shelf 1', 'Better')
})

it.each([{}, { draggable: true }])(
  'keeps the focus, and a name that is being typed, where others change their places (%j)',
  async (body) => {
    const onRename = vi.fn()
    function Turning() {
      const [items, setItems] = useState(chats(4))
      return (
        <>
          <button onClick={() => setItems(items.toReversed())}>Turn around</button>
          <List items={items} onRename={onRename} body={body} />
        </>
      )
    }
    await renderUi(<Turning />)
    // Without taking the focus.
    const turnAround = () => (page.getByText('Turn around').element() as HTMLElement).click()
    const first = page.getByRole('treeitem', { name: /^Shelf \d/ }).first()
    ;(row('Shelf 1').element() as HTMLElement).focus()
    await userEvent.keyboard('{F2}New ')
    turnAround()
    await expect.element(first).toHaveTextContent('Shelf 3')
    await userEvent.keyboard('name{Enter}')
    expect(onRename).toHaveBeenCalledExactlyOnceWith('Shelf 1', 'New name')
    turnAround()
    await expect.element(first).toHaveTextContent('Shelf 0')
    await expect.element(row('Shelf 1')).toHaveFocus()
  },
)

it('shows a part of a group until more is asked for', async () => {
  await renderUi(<List items={chats(7)} defaultGroupVisibleCount={5} />)
  await page.getByRole('button', { name: 'More' }).click()
  await expect.element(row('Shelf 6')).toBeInTheDocument()
  await page.getByRole('button', { name: 'Less' }).click()
  await expect.element(row('Shelf 6')).not.toBeInTheDocument()
  await page.getByRole('button', { name: 'Shelf', exact: true }).click()
  await expect.element(row('Shelf 0')).not.toBeInTheDocument()
})

it('leads to an item that the search, its group and the distance hide', async () => {
  const items = [...chats(2, 'A'), ...chats(200, 'B')]
  const screen = await renderUi(<List items={items} defaultGroupVisibleCount={20} />)
  await page.getByRole('button', { name: 'B', exact: true }).click()
  await page.getByLabelText('Find').fill('nothing')
  const revealRequest = { requestId: 1, itemId: 'B 150', clearQuery: true }
  await screen.rerender(<List items={items} defaultGroupVisibleCount={20} revealRequest={revealRequest} />)
  await expect.element(row('B 150')).toBeInViewport()
  await expect.element(page.getByLabelText('Find')).toHaveValue('')
})

it('says where a row was dropped, and shows the order that it is given', async () => {
  const onMove = vi.fn()
  await renderUi(<List items={chats(4)} body={{ draggable: true, onMove }} />)
  const options = { steps: 50, sourcePosition: { x: 20, y: 16 }, targetPosition: { x: 20, y: 26 } }
  await row('Shelf 0').dropTo(row('Shelf 2'), options)
  await vi.waitFor(() => expect(onMove).toHaveBeenCalledOnce())
  const expected = { activeId: 'Shelf 0', overId: 'Shelf 2', position: 'after', targetGroupId: 'Shelf' }
  expect(onMove.mock.lastCall![0]).toMatchObject(expected)
  const rows = page.getByRole('treeitem', { name: /^Shelf \d/ }).elements()
  expect(rows.map(({ textContent }) => textContent)).toEqual(['Shelf 0', 'Shelf 1', 'Shelf 2', 'Shelf 3'])
})

it('shows a pin at once, and takes it back when it was not stored', async () => {
  const toggle = vi.fn<(id: string) => Promise<boolean>>()
  function Pins() {
    const { pinnedIds, togglePinned } = useResourceListPinnedState({
      pinnedIds: ['a'],
      onTogglePin: toggle,
    })
    return (
      <button onClick={() => void togglePinned('b').catch(() => undefined)}>{pinnedIds.join(' ')}</button>
    )
  }
  await renderUi(<Pins />)
  const button = page.getByRole('button')
  for (const fail of [() => false, () => Promise.reject(new Error('locked'))]) {
    const { promise, resolve } = Promise.withResolvers<void>()
    toggle.mockImplementationOnce(() => promise.then(fail))
    await button.click()
    await expect.element(button).toHaveTextContent('a b')
    await button.click()
    resolve()
    await expect.poll(() => button.element().textContent).toBe('a')
  }
  expect(toggle).toHaveBeenCalledTimes(2)
})

it('follows the stored pins again after one was set and taken back', async () => {
  function Pins() {
    const [stored, setStored] = useState(['a'])
    const { pinnedIds, togglePinned } = useResourceListPinnedState({
      pinnedIds: stored,
      onTogglePin: () => {},
    })
    return (
      <>
        <button onClick={() => void togglePinned('b')}>{pinnedIds.join(' ')}</button>
        <button onClick={() => setStored(['a', 'b'])}>Elsewhere</button>
      </>
    )
  }
  await renderUi(<Pins />)
  const button = page.getByRole('button').first()
  await button.click()
  await expect.element(button).toHaveTextContent('a b')
  await button.click()
  await expect.poll(() => button.element().textContent).toBe('a')
  await page.getByText('Elsewhere').click()
  await expect.element(button).toHaveTextContent('a b')
})

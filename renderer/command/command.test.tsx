import { mainProcess } from '@renderer/services/testing'

import '@renderer/styles/index.css'
import { type CommandId, findKeybindingConflicts } from '@shared/command'
import { Activity, type ReactNode } from 'react'
import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render, renderHook } from 'vitest-browser-react'

import { ConfirmDialog } from '@renderer/components/kit'
import { initI18n } from '@renderer/i18n'
import { preferenceService } from '@renderer/services/PreferenceService'

import {
  CommandContextKeyProvider,
  CommandContextMenu,
  CommandPopupMenu,
  CommandProvider,
  CommandTooltip,
  useCommandContextKey,
  useCommandContextReader,
  useCommandHandler,
  useCommandShortcuts,
  useResolvedCommand,
} from '.'

const ran = vi.fn()
const Page = ({ children }: { children?: ReactNode }) => (
  <CommandContextKeyProvider>
    <CommandProvider>{children}</CommandProvider>
  </CommandContextKeyProvider>
)
const Handler = ({ command = 'topic.create', by = 'page', enabled = true }) => {
  useCommandHandler(command as CommandId, () => ran(by), { enabled })
  return null
}

beforeAll(async () => {
  await initI18n()
  await preferenceService.preloadAll()
})
beforeEach(() => ran.mockClear())

describe('a shortcut', () => {
  it('of the page waits until the question over it is answered', async () => {
    const Asking = ({ open }: { open: boolean }) => (
      <Page>
        <Handler />
        <Handler command="app.settings.open" by="settings" />
        <ConfirmDialog open={open} onOpenChange={() => {}} title="Really?" />
      </Page>
    )
    const press = () => userEvent.keyboard('{Control>}n,{/Control}')
    const screen = await render(<Asking open />)
    await expect.element(screen.getByText('Really?')).toBeVisible()
    await press()
    expect(ran.mock.calls).toEqual([['settings']])
    await screen.rerender(<Asking open={false} />)
    await expect.element(screen.getByText('Really?')).not.toBeInTheDocument()
    await press()
    expect(ran.mock.calls).toEqual([['settings'], ['page'], ['settings']])
  })

  it('is another one at once for key, tooltip and menu when the user changes it', async () => {
    const screen = await render(
      <Page>
        <Handler />
        <Handler command="chat.message.copy_last" by="copy" />
        <CommandTooltip command="topic.create" isOpen>
          <button>New</button>
        </CommandTooltip>
        <CommandContextMenu location="chat.message.context">
          <p>Message</p>
        </CommandContextMenu>
      </Page>,
    )
    await expect.element(screen.getByText('Ctrl+N').first()).toBeVisible()
    await userEvent.keyboard('{Control>}n{/Control}')
    expect(ran).toHaveBeenCalledExactlyOnceWith('page')

    const { result } = await renderHook(useCommandShortcuts, { wrapper: Page })
    await result.current.updatePreference('shortcut.topic.create', {
      binding: ['CommandOrControl', 'Alt', 'j'],
    })
    await result.current.updatePreference('shortcut.chat.message.copy_last', { binding: ['F6'] })
    await expect.element(screen.getByText('Ctrl+Alt+J').first()).toBeVisible()
    await userEvent.keyboard('{Control>}n{/Control}')
    await userEvent.keyboard('{Control>}{Alt>}j{/Alt}{/Control}')
    expect(ran).toHaveBeenCalledTimes(2)

    await screen.getByText('Message').click({ button: 'right' })
    await expect.element(screen.getByRole('menuitem', { name: 'Copy the last message F6' })).toBeVisible()
    await screen.getByRole('menuitem', { name: /Copy/ }).click()
    expect(ran).toHaveBeenLastCalledWith('copy')
    expect(mainProcess.preferences['shortcut.topic.create']).toEqual({
      binding: ['CommandOrControl', 'Alt', 'J'],
      enabled: true,
    })
  })

  it('that is taken names the command that has it', async () => {
    const { result } = await renderHook(useCommandShortcuts, { wrapper: Page })
    const preferences = Object.fromEntries(
      result.current.shortcuts.map(({ command, preference }) => [command, preference]),
    )
    const preference = { binding: ['CommandOrControl', ','], enabled: true }
    const [conflict] = findKeybindingConflicts({ command: 'topic.rename', preference, preferences })
    const taken = result.current.shortcuts.find(({ command }) => command === conflict?.conflictingCommand)
    expect(taken).toMatchObject({ label: 'Open settings', group: 'general' })
  })

  it('gives way to whoever writes', async () => {
    await preferenceService.set('shortcut.topic.rename', { binding: ['Shift', 'A'], enabled: true })
    const screen = await render(
      <Page>
        <Handler command="topic.rename" />
        <input />
      </Page>,
    )
    await screen.getByRole('textbox').click()
    await userEvent.keyboard('{Shift>}A{/Shift}')
    await expect.element(screen.getByRole('textbox')).toHaveValue('A')
    expect(ran).not.toHaveBeenCalled()

    const press = (init: KeyboardEventInit) => {
      const event = new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...init })
      document.body.dispatchEvent(event)
      return event.defaultPrevented
    }
    const keys = { key: 'A', code: 'KeyA', shiftKey: true }
    // A candidate of an input method is confirmed, or a key is held down.
    expect([press({ ...keys, isComposing: true }), press({ ...keys, repeat: true })]).toEqual([false, false])
    expect(press({ ...keys, key: 'Process' })).toBe(false)
    expect(ran).not.toHaveBeenCalled()
    expect(press(keys)).toBe(true)
    expect(ran).toHaveBeenCalledOnce()
  })
})

describe('a command', () => {
  it('is run by the newest page that can, and by none that is hidden', async () => {
    const Tabs = ({ mode, enabled = true }: { mode: 'visible' | 'hidden'; enabled?: boolean }) => (
      <Page>
        <Handler by="below" />
        <Activity mode={mode}>
          <Handler by="above" enabled={enabled} />
        </Activity>
        <Button />
      </Page>
    )
    const Button = () => {
      const { execute, enabled } = useResolvedCommand('topic.create')
      return (
        <button disabled={!enabled} onClick={execute}>
          New
        </button>
      )
    }
    const screen = await render(<Tabs mode="visible" />)
    const click = () => screen.getByRole('button').click()
    await click()
    await screen.rerender(<Tabs mode="hidden" />)
    await click()
    await screen.rerender(<Tabs mode="visible" />)
    await click()
    await screen.rerender(<Tabs mode="visible" enabled={false} />)
    await click()
    expect(ran.mock.calls.flat()).toEqual(['above', 'below', 'above', 'below'])
  })

  it('is disabled while nobody can run it or its condition does not hold', async () => {
    await preferenceService.set('feature.quick_assistant.enabled', false)
    const States = () => {
      const commands = [useResolvedCommand('topic.create'), useResolvedCommand('quick_assistant.toggle')]
      return commands.map(({ label, enabled }) => <p key={label}>{`${label}: ${enabled}`}</p>)
    }
    const screen = await render(
      <Page>
        <Handler command="quick_assistant.toggle" />
        <States />
      </Page>,
    )
    await expect.element(screen.getByText('New chat: false')).toBeVisible()
    await expect.element(screen.getByText('Open the quick assistant: false')).toBeVisible()
    mainProcess.setPreference('feature.quick_assistant.enabled', true)
    await expect.element(screen.getByText('Open the quick assistant: true')).toBeVisible()
  })
})

it('shows the newest value of a context key that is still set', async () => {
  const Key = ({ value }: { value: string }) => {
    useCommandContextKey('view', value)
    return null
  }
  const View = () => <p>{`${String(useCommandContextReader().get('view'))}`}</p>
  const keys = (...values: string[]) => (
    <Page>
      {['a', 'b'].map((value) => values.includes(value) && <Key key={value} value={value} />)}
      <View />
    </Page>
  )
  const screen = await render(keys('a', 'b'))
  await expect.element(screen.getByText('b')).toBeVisible()
  await screen.rerender(keys('a'))
  await expect.element(screen.getByText('a')).toBeVisible()
  await screen.rerender(keys())
  await expect.element(screen.getByText('undefined')).toBeVisible()
})

it('adds the items of a page to a menu, and runs them once it has closed', async () => {
  let wasOpen: boolean | undefined
  const item = (id: string, rest = {}) => {
    const onSelect = () => {
      wasOpen = document.querySelector('[data-slot=dropdown-menu-content][data-state=open]') !== null
      ran(id)
    }
    return { type: 'item' as const, id, label: id, onSelect, ...rest }
  }
  const screen = await render(
    <Page>
      <CommandPopupMenu
        location="webcontents.context"
        deferActionsUntilClosed
        getExtraItems={() => [
          item('Edit', { shortcutLabel: 'E', description: 'Opens the form' }),
          { type: 'separator' },
          { type: 'submenu', id: 'more', label: 'More', children: [item('Deep', { enabled: false })] },
          item('Delete', { destructive: true }),
        ]}
      >
        <button>Menu</button>
      </CommandPopupMenu>
    </Page>,
  )
  await screen.getByRole('button').click()
  await screen.getByRole('menuitem', { name: 'More' }).click()
  await expect.element(screen.getByRole('menuitem', { name: 'Deep' })).toBeDisabled()
  await screen.getByRole('menuitem', { name: 'Delete' }).click()
  await vi.waitFor(() => expect(ran).toHaveBeenCalledExactlyOnceWith('Delete'))
  expect(wasOpen).toBe(false)
})

it('leaves the focus where the action of a menu has put it', async () => {
  const onSelect = () => requestAnimationFrame(() => document.querySelector('input')!.focus())
  const menu = {
    location: 'webcontents.context',
    extraItems: [{ type: 'item', id: 'write', label: 'Write', onSelect }],
  } as const
  const screen = await render(
    <Page>
      <input />
      <CommandPopupMenu {...menu} deferActionsUntilClosed>
        <button>Menu</button>
      </CommandPopupMenu>
      <CommandContextMenu {...menu}>
        <button>Card</button>
      </CommandContextMenu>
    </Page>,
  )
  for (const [name, button] of [
    ['Menu', 'left'],
    ['Card', 'right'],
  ] as const) {
    await screen.getByRole('button', { name }).click({ button })
    await screen.getByRole('menuitem', { name: 'Write' }).click()
    await expect.element(screen.getByRole('menu')).not.toBeInTheDocument()
    // A menu that is gone gives the focus back in a task of its own.
    await new Promise((resolve) => setTimeout(resolve))
    const input = screen.getByRole('textbox').element() as HTMLElement
    expect(document.activeElement).toBe(input)
    input.blur()
  }
})

import { mainProcess } from '@renderer/services/testing'

import { Activity, memo, Suspense, useState } from 'react'
import { describe, expect, it, vi } from 'vitest'
import { render, renderHook } from 'vitest-browser-react'

import { getDefaultValue, preferenceService } from '@renderer/services/PreferenceService'

import { useMultiplePreferences, usePreference } from './usePreference'

const { preference } = window.api

/** Holds the next call back until the test lets it go. */
function hold(method: 'set' | 'setMultiple' | 'getMultipleRaw') {
  const gate = Promise.withResolvers<void>()
  const original = preference[method] as (...args: unknown[]) => Promise<never>
  const spy = vi.spyOn(preference, method).mockImplementationOnce(async (...args: unknown[]) => {
    await gate.promise
    return original(...args)
  })
  return { ...gate, spy }
}

describe('a setting', () => {
  it('follows the other windows', async () => {
    const { result } = await renderHook(() => usePreference('ui.theme_mode'))
    expect(result.current[0]).toBe('system')
    mainProcess.setPreference('ui.theme_mode', 'dark')
    await vi.waitFor(() => expect(result.current[0]).toBe('dark'))
  })

  it('keeps a change that arrives before the answer to an earlier question', async () => {
    const key = 'feature.notes.path'
    const read = preference.getMultipleRaw
    vi.spyOn(preference, 'getMultipleRaw').mockImplementationOnce(async (keys) => {
      const values = await read(keys)
      mainProcess.setPreference(key, '/home/me/notes')
      return values
    })
    expect(await preferenceService.get(key)).toBe('/home/me/notes')
  })

  it('shows what the user types while earlier letters are still being stored', async () => {
    const { result } = await renderHook(() => usePreference('app.user.name'))
    const shown: string[] = []
    preferenceService.subscribeChange('app.user.name')(() =>
      shown.push(preferenceService.peek('app.user.name')),
    )
    const first = hold('set')
    const writes = ['A', 'Ad', 'Ada'].map((name) => result.current[1](name))
    await vi.waitFor(() => expect(result.current[0]).toBe('Ada'))
    expect(first.spy).toHaveBeenCalledTimes(1)
    first.resolve()
    await Promise.all(writes)
    expect(mainProcess.preferences['app.user.name']).toBe('Ada')
    expect(shown).toEqual(['A', 'Ad', 'Ada'])
  })

  it('goes back to what is stored when a value is refused', async () => {
    const { result } = await renderHook(() => usePreference('app.zoom_factor'))
    await result.current[1](1.5)
    const refused = hold('set')
    const outcome = result.current[1](9)
    await vi.waitFor(() => expect(result.current[0]).toBe(9))
    // Another window is quicker meanwhile.
    mainProcess.setPreference('app.zoom_factor', 2)
    expect(result.current[0]).toBe(9)
    refused.reject(new Error('out of range'))
    await expect(outcome).rejects.toThrow('out of range')
    await vi.waitFor(() => expect(result.current[0]).toBe(2))
  })

  it('shows a value only once it is stored, when asked to', async () => {
    const { result } = await renderHook(() => usePreference('ui.theme_mode', { optimistic: false }))
    const gate = hold('set')
    const outcome = result.current[1]('light')
    await new Promise((resolve) => setTimeout(resolve, 20))
    expect(result.current[0]).toBe('dark')
    gate.resolve()
    await outcome
    await vi.waitFor(() => expect(result.current[0]).toBe('light'))
  })

  it('keeps a stored null and has a default while nothing can be read', async () => {
    mainProcess.preferences['chat.default_model_id'] = null
    expect(await preferenceService.get('chat.default_model_id')).toBeNull()
    expect(preferenceService.isCached('chat.default_model_id')).toBe(true)

    const key = 'BootConfig.app.disable_hardware_acceleration'
    hold('getMultipleRaw').reject(new Error('gone'))
    expect(await preferenceService.get(key)).toBe(getDefaultValue(key))
    expect(preferenceService.isCached(key)).toBe(false)
    mainProcess.preferences[key] = true
    expect(await preferenceService.get(key)).toBe(true)
  })

  it('is current again when its tab shows again', async () => {
    const Name = memo(() => <p>{usePreference('app.user.name')[0]}</p>)
    const content = <Name />
    const screen = await render(<Activity mode="visible">{content}</Activity>)
    await screen.rerender(<Activity mode="hidden">{content}</Activity>)
    mainProcess.setPreference('app.user.name', 'Grace')
    await screen.rerender(<Activity mode="visible">{content}</Activity>)
    await expect.element(screen.getByText('Grace')).toBeVisible()
  })
})

it('keeps several settings together, as one record until one of them changes', async () => {
  const { result, rerender } = await renderHook(() =>
    useMultiplePreferences({ host: 'data.backup.webdav.host', user: 'data.backup.webdav.user' }),
  )
  const [before, setValues] = result.current
  await rerender()
  mainProcess.setPreference('app.user.name', 'nobody')
  expect(result.current[0]).toBe(before)

  await setValues({ host: 'a', other: 'dropped' } as never)
  await vi.waitFor(() => expect(result.current[0]).toEqual({ host: 'a', user: '' }))
  const refused = hold('setMultiple')
  const outcome = setValues({ host: 'b', user: 'c' })
  await vi.waitFor(() => expect(result.current[0]).toEqual({ host: 'b', user: 'c' }))
  refused.reject(new Error('no'))
  await expect(outcome).rejects.toThrow('no')
  await vi.waitFor(() => expect(result.current[0]).toEqual({ host: 'a', user: '' }))
})

it('lets a form wait for the password that it edits', async () => {
  mainProcess.preferences['data.backup.webdav.pass'] = 'stored'
  await preferenceService.preloadAll()
  expect(preferenceService.isCached('data.backup.webdav.user')).toBe(true)
  expect(preferenceService.isCached('data.backup.webdav.pass')).toBe(false)
  // The address of a service may hold a key as well.
  expect(preferenceService.isCached('data.backup.s3.endpoint')).toBe(false)

  const Form = () => {
    const [password] = usePreference('data.backup.webdav.pass')
    const [draft] = useState(password)
    return <p>Draft: {draft}</p>
  }
  const screen = await render(
    <Suspense fallback="Waiting">
      <Form />
    </Suspense>,
  )
  await expect.element(screen.getByText('Draft: stored')).toBeVisible()
})

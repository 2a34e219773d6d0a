import { useState } from 'react'
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'

import {
  getModelLogoRef,
  IconAvatar,
  type IconRef,
  loadProviderIconCatalog,
  PROVIDER_ICON_META_CATALOG,
  resolveProviderIconRef,
  useIcon,
} from '@renderer/assets/logos'

import { ModelAvatar, ProviderAvatarPrimitive } from '..'
import { renderUi } from '../testing'

it('shows a letter until the logos have come, then the logo', async () => {
  const seen: string[] = []
  function Logo({ iconRef }: { iconRef: IconRef | undefined }) {
    const icon = useIcon(iconRef)
    seen.push(icon ? icon.colorPrimary : 'none')
    return <output>{seen.at(-1)}</output>
  }
  function Changing() {
    const [key, setKey] = useState('openai')
    return (
      <>
        <button onClick={() => setKey('deepseek')}>Change</button>
        <Logo iconRef={{ kind: 'provider', key }} />
      </>
    )
  }
  await renderUi(<Changing />)
  await expect.element(page.getByRole('status')).toHaveTextContent('#000000')
  expect(seen).toEqual(['none', '#000000'])
  await page.getByRole('button').click()
  expect(seen).toEqual(['none', '#000000', '#4D6BFE'])
})

it('draws what a provider has: a logo by name, or its letter on a colour', async () => {
  await renderUi(
    <>
      <ProviderAvatarPrimitive providerId="a" providerName="Ärger" logo="icon:no-such-logo" />
      <ProviderAvatarPrimitive providerId="b" />
      <ProviderAvatarPrimitive providerId="c" providerName="Groq" logo="icon:groq" />
      <ModelAvatar model={{ id: 'mine::unheard-of', name: '👩‍🚀 pilot' }} size={20} />
    </>,
  )
  await expect.element(page.getByText('Ä')).toBeVisible()
  await expect.element(page.getByText('👩‍🚀')).toBeVisible()
  await expect.poll(() => document.querySelectorAll('[data-ui="ui.groq-light"]').length).toBe(1)
  const [, nameless] = document.querySelectorAll<HTMLElement>('[data-slot=avatar-fallback]')
  expect(nameless!.style.color).toBe('white')
  expect(nameless!.style.backgroundColor).not.toBe('')
})

it('gives every copy of a logo its own gradients, and both themes their drawing', async () => {
  const { meta: Meta, openai: Openai } = await loadProviderIconCatalog()
  await renderUi(
    <>
      {Meta && [1, 2].map((copy) => <IconAvatar key={copy} icon={Meta} size={24} shape="rounded" />)}
      {Openai && <Openai data-testid="mark" className="size-4" />}
    </>,
  )
  const gradients = [...document.querySelectorAll('linearGradient')].map(({ id }) => id)
  expect(new Set(gradients).size).toBe(2)
  for (const id of gradients) expect(document.querySelectorAll(`[stroke="url(#${id})"]`)).toHaveLength(1)
  const [light, dark] = page.getByTestId('mark').all()
  await expect.element(light!).toBeVisible()
  await expect.element(dark!).not.toBeVisible()
})

it('lists exactly the logos that there are', async () => {
  const catalog = await loadProviderIconCatalog()
  expect(Object.keys(PROVIDER_ICON_META_CATALOG).toSorted()).toEqual(Object.keys(catalog).toSorted())
  for (const icon of Object.values(catalog)) expect(icon?.colorPrimary).toMatch(/^#[\dA-F]{6}$/)
  expect(resolveProviderIconRef('azure-openai')?.key).toBe('azureai')
  expect(resolveProviderIconRef('toString')).toBeUndefined()
})

it.each([
  [{ id: 'openrouter::anthropic/claude-sonnet-4:free' }, 'anthropic'],
  [{ apiModelId: 'us.anthropic.claude-opus-4', id: 'x::y' }, 'anthropic'],
  [{ id: 'mine::local', name: 'Qwen3 8B' }, 'qwen'],
  [{ id: 'openai::ft-7', providerId: 'openai' }, 'openai'],
  [{ id: 'mine::unheard-of' }, undefined],
  [undefined, undefined],
])('knows the family of %j', (model, key) => {
  expect(getModelLogoRef(model)?.key).toBe(key)
})

import { mainProcess } from '@renderer/services/testing'

import '@renderer/styles/index.css'
import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'

import { PopupHost } from '@renderer/components/kit'
import { initI18n } from '@renderer/i18n'

import {
  ErrorBoundaryCustomized,
  ErrorCauseView,
  MessageErrorBoundary,
  parseResponse,
  showErrorDetailPopup,
} from '.'

const asked = vi.fn()
beforeAll(initI18n)
beforeEach(() => {
  asked.mockClear()
  mainProcess.answer('window.main.reload', () => asked('reload'))
})

const Broken = ({ message = 'no map' }) => {
  throw new Error(message)
}

describe('a part that cannot be drawn', () => {
  it('leaves the rest usable and offers to reload the window', async () => {
    const onError = vi.fn()
    const screen = await render(
      <>
        <button>Beside</button>
        <ErrorBoundaryCustomized onError={onError}>
          <Broken />
        </ErrorBoundaryCustomized>
        <MessageErrorBoundary>
          <Broken message="no letters" />
        </MessageErrorBoundary>
        <ErrorBoundaryCustomized fallbackComponent={({ error }) => <p>Own: {error.message}</p>}>
          <Broken />
        </ErrorBoundaryCustomized>
      </>,
    )
    await expect.element(screen.getByText('Beside')).toBeVisible()
    await expect.element(screen.getByText('no map', { exact: true })).toBeVisible()
    await expect.element(screen.getByText(/cannot be shown: no letters/)).toBeVisible()
    await expect.element(screen.getByText('Own: no map')).toBeVisible()
    expect(onError).toHaveBeenCalledOnce()
    expect(mainProcess.logged.map(({ message }) => message)).toContain('Caught a render error')
    await screen.getByRole('button', { name: 'Reload' }).click()
    expect(asked).toHaveBeenCalledWith('reload')
  })
})

describe('the cause of an error', () => {
  const show = async (cause: string) => {
    const error = { name: 'E', message: 'm', stack: null, cause }
    const { container } = await render(<ErrorCauseView error={error} />)
    return vi.waitFor(() => container.querySelector('pre') ?? expect.fail('not yet'))
  }

  it('is coloured when it is data, and never becomes part of the page', async () => {
    const data = await show('{"a":"<img src=x onerror=alert(1)>"}')
    expect(data.className).toContain('shiki')
    expect(data.textContent).toBe('{\n  "a": "<img src=x onerror=alert(1)>"\n}')
    const text = await show('<b>bold</b>')
    expect(text.textContent).toBe('<b>bold</b>')
    expect(document.querySelector('img, b')).toBeNull()
  })

  it.each([
    ['x'.repeat(100_000), 100_000, false],
    ['x'.repeat(100_001), 100_000 + '\n\n... [truncated]'.length, true],
    [`data:image/png;base64,${'A'.repeat(200_000)}`, '[Base64 data left out]'.length, true],
  ])('is cut when it is too long', async (cause, length, isCut) => {
    const shown = await show(cause)
    expect(shown.textContent).toHaveLength(length)
    expect(shown.parentElement!.textContent.includes('Truncated')).toBe(isCut)
  })
})

describe('a diagnosis', () => {
  const answer = { summary: 's', steps: ['one', { text: 'two' }] }
  const diagnosis = {
    summary: 's',
    category: 'unknown',
    explanation: 's',
    steps: [{ text: 'one' }, { text: 'two' }],
  }

  it.each([
    JSON.stringify(answer),
    `\`\`\`JSON\n${JSON.stringify(answer)}\n\`\`\``,
    `Here you are: ${JSON.stringify(answer)} Good luck!`,
  ])('is found in %j', (output) => {
    expect(parseResponse(output)).toEqual(diagnosis)
  })

  it.each(['{"steps":[]}', '{"summary":"s","steps":"none"}', 'sorry'])('is none: %s', (output) => {
    expect(() => parseResponse(output)).toThrow()
  })

  it('is asked for by the user alone, of a model that did not fail, and kept by whoever showed the error', async () => {
    mainProcess.setPreference('feature.quick_assistant.model_id', 'p::broken')
    mainProcess.setPreference('chat.default_model_id', 'own::m')
    const model = (providerId: string, apiModelId: string, name: string) =>
      mainProcess.serve('GET', `/models/${providerId}::${apiModelId}`, () => {
        return { id: `${providerId}::${apiModelId}`, providerId, apiModelId, name }
      })
    model('p', 'broken', 'Broken')
    model('own', 'm', 'Em')
    mainProcess.serve('GET', '/providers/own', () => ({ id: 'own', name: 'My computer' }))
    const generate = vi.fn((_call: { prompt: string }) => ({ text: JSON.stringify(answer) }))
    mainProcess.answer('ai.text.generate', generate)
    const onDiagnosisComplete = vi.fn()
    const screen = await render(<PopupHost />)
    const responseBody = 'No sk-1234567890abcdef at https://api.test/v1?user=anna'
    const error = { name: 'AI_APICallError', message: 'refused', stack: null, responseBody }
    const closed = showErrorDetailPopup({
      error,
      diagnosisContext: { provider: 'p', model: 'broken' },
      onDiagnosisComplete,
    })
    await expect.element(screen.getByText('refused')).toBeVisible()
    expect(generate).not.toHaveBeenCalled()
    await expect.element(screen.getByText(/to My computer, without API keys/)).toBeVisible()
    await screen.getByRole('button', { name: 'Ask Em for advice' }).click()
    await expect.element(screen.getByText('two')).toBeVisible()
    expect(onDiagnosisComplete).toHaveBeenCalledExactlyOnceWith(diagnosis)
    expect(generate.mock.calls[0]![0]).toMatchObject({ uniqueModelId: 'own::m' })
    expect(generate.mock.calls[0]![0].prompt).toContain('No *** at https://api.test/v1?user=***"')
    await screen.getByRole('button', { name: 'Close' }).click()
    await closed
  })
})

import { type AppWindow, createWindow, type MessageEvent, messages } from '@runtime'

import { bridgePath } from './pages'
import { windowColors } from './windowOptions'

/** The only window of its start: services and their windows wait for the next one. */
export const createLoneWindow = (width: number, height: number): AppWindow =>
  createWindow({
    title: 'Vorelith',
    width,
    height,
    useContentSize: true,
    ...windowColors(),
    webPreferences: { bridge: bridgePath() },
  })

/** Answers on a channel, and the page of this window alone. */
export function answerPageOf(window: AppWindow, channel: string, answer: (value?: unknown) => unknown): void {
  messages.handle(channel, ({ sender }: MessageEvent, value?: unknown) => {
    if (sender !== window.page) throw new Error(`Rejected request from untrusted sender: ${channel}`)
    return answer(value)
  })
}

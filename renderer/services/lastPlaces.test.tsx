import { expect, it } from 'vitest'

import { cacheService } from './cache/CacheService'
import { findPlace, keepPlace, keepPlaceAtTheEnd } from './lastPlaces'

it('leads back to where somebody was writing in a note after a restart, and chats to their end', () => {
  keepPlaceAtTheEnd(() => keepPlace('note./book.md', { line: 900 }))
  keepPlaceAtTheEnd(() => keepPlace('conversation.1', { key: 'question' }))
  window.dispatchEvent(new Event('beforeunload'))
  expect(findPlace('conversation.1')).toEqual({ key: 'question' })

  cacheService.cleanup()
  expect(findPlace('note./book.md')).toEqual({ line: 900 })
  expect(findPlace('conversation.1')).toBeUndefined()
})

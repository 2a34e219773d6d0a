import { expect, it } from 'vitest'

import { toWebAddress } from './webAddress'

it.each([
  ['localhost:11434', 'http://localhost:11434'],
  [' 192.168.1.5:8080/v1 ', 'http://192.168.1.5:8080/v1'],
  ['studio.local', 'http://studio.local'],
  ['api.example.com/v1', 'https://api.example.com/v1'],
  ['http://api.example.com', 'http://api.example.com'],
  ['ftp://example.com', ''],
  ['https://', ''],
  ['two words', ''],
  ['', ''],
])('takes %j for the address %j', (typed, address) => {
  expect(toWebAddress(typed)).toBe(address)
})

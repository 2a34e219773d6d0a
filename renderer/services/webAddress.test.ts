import { expect, it } from 'vitest'

import { toWebAddress } from './webAddress'

it.each([
  ['localhost:11434', 'http://localhost:11434'],
  [' 192.168.1.5:8080/v1 ', 'http://192.168.1.5:8080/v1'],
  ['studio.local', 'http://studio.local'],
  ['api.example.com/v1', 'https://api.example.com/v1'],
  ['http://api.example.com', 'http://api.example.com'],
  ['http：／／localhost：11434／v1', 'http://localhost:11434/v1'],
  ['１２７。０。０。１：8080', 'http://127.0.0.1:8080'],
  ['https://example.com/wiki/（株）', 'https://example.com/wiki/（株）'],
  ['ftp://example.com', ''],
  ['https://', ''],
  ['two words', ''],
  ['', ''],
])('takes %j for the address %j', (typed, address) => {
  expect(toWebAddress(typed)).toBe(address)
})

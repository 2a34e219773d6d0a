import { expect, it } from 'vitest'

import { isPublicAddress, isPublicHost } from './publicAddresses'

/** As a page writes it; the address itself decides how its host is spelled. */
const isPublic = (host: string) => isPublicHost(new URL(`http://${host}/`).hostname)

it('takes the local and private hosts for what they are, however they are written', () => {
  const hosts = `
    127.0.0.1 127.1 2130706433 0x7f.0.0.1 0 10.1.2.3 172.31.0.1 192.168.1.1
    169.254.169.254 100.64.0.1 198.18.0.7 224.0.0.1 255.255.255.255 203.0.113.9
    [::1] [::] [::ffff:127.0.0.1] [::ffff:8.8.8.8] [64:ff9b::7f00:1] [fe80::1] [fd00::1]
    [2002:7f00:1::] [2001:0:4136:e378::1] [ff02::1] [2001:db8::1]
    localhost LOCALHOST. a.localhost printer.local db.internal router nas.lan`
    .trim()
    .split(/\s+/)
  expect(hosts.filter(isPublic)).toEqual([])
})

it('lets the public ones be', () => {
  const hosts = [
    'example.com',
    'example.com.',
    'localhost.example.com',
    '8.8.8.8',
    '172.32.0.1',
    '[2606:4700::1111]',
  ]
  expect(hosts.filter((host) => !isPublic(host))).toEqual([])
  expect(isPublicAddress('example.com')).toBe(false)
})

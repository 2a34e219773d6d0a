import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import os from 'node:os'
import path from 'node:path'

import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { type TestApp, testApp } from '@tests/support/testApp'

import { backupErrorCodes } from '@shared/ipc/backup'

import { deleteLanTransferBackup, LanTransferService } from './LanTransferService'
import { createFrameHeader } from './protocol'
import { startLanReceiver } from './receiveBackups'

const services = { LanTransferService }
let app: TestApp<typeof services>
let folder: string
let receiver: Awaited<ReturnType<typeof startLanReceiver>>

beforeEach(async () => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-lan-'))
  app = await testApp({ services })
  receiver = await startLanReceiver(path.join(folder, 'there'), { isAnnounced: false })
})
afterEach(async () => {
  await app.stop()
  await receiver.stop()
  rmSync(folder, { recursive: true, force: true })
})

const service = () => app.get('LanTransferService')
/** As its announcement does, for machines without multicast. */
function findReceiver(port = receiver.port): string {
  const place = { name: 'there', host: 'there.local', fqdn: 'there', port, addresses: ['127.0.0.1'] }
  service().notePeer({ ...place, type: 'zentri-studio', protocol: 'tcp' })
  return service().getState().peers.at(-1)!.id
}
function writeArchive(size: number): { file: string; content: Buffer } {
  const content = Buffer.alloc(size, 'a backup, over and over; ')
  const file = path.join(folder, 'backup.zip')
  writeFileSync(file, content)
  return { file, content }
}

it('sends a file, and the other device holds the same bytes', async () => {
  const peerId = findReceiver()
  await service().connectAndHandshake({ peerId, pairingCode: receiver.code.toLowerCase() })
  const { file, content } = writeArchive(5_000_001)
  const there = path.join(folder, 'there/backup.zip')
  expect(await service().sendFile(file)).toMatchObject({ success: true, filePath: there })
  expect(readFileSync(there).equals(content)).toBe(true)

  // It comes back to the same device by itself.
  await service().disconnect()
  const empty = writeArchive(0)
  expect(await service().sendFile(empty.file)).toMatchObject({ success: true })
  expect(readFileSync(there)).toHaveLength(0)
})

it('sends nothing to a device that shows another pairing code', async () => {
  const peerId = findReceiver()
  const wrong = service().connectAndHandshake({ peerId, pairingCode: 'AAAAA-AAAAA' })
  await expect(wrong).rejects.toMatchObject({ code: backupErrorCodes.WRONG_PAIRING_CODE })
  await expect(service().sendFile(writeArchive(10).file)).rejects.toThrow('No active connection')
  expect(readdirSync(path.join(folder, 'there'))).toEqual([])
})

it('gives up on a device that says nothing', async () => {
  const silent = createServer().listen(0, '127.0.0.1')
  await vi.waitFor(() => expect(silent.address()).toBeTruthy())
  const peerId = findReceiver((silent.address() as { port: number }).port)
  const connecting = service().connectAndHandshake({ peerId, pairingCode: 'A', timeoutMs: 100 })
  await expect(connecting).rejects.toThrow('Handshake timed out')
  silent.close()
})

it('refuses what is no archive before it says anything', async () => {
  await service().connectAndHandshake({ peerId: findReceiver(), pairingCode: receiver.code })
  const text = path.join(folder, 'letter.zip.txt')
  writeFileSync(text, 'letter')
  await expect(service().sendFile(text)).rejects.toThrow('Only ZIP files are supported')
  await expect(service().sendFile(path.join(folder, 'none.zip'))).rejects.toThrow('File not found')
  mkdirSync(path.join(folder, 'folder.zip'))
  await expect(service().sendFile(path.join(folder, 'folder.zip'))).rejects.toThrow('Path is not a file')
  expect(await deleteLanTransferBackup(text)).toBe(false)
  expect(readFileSync(text, 'utf8')).toBe('letter')
})

it('frames pieces as the protocol says', () => {
  const header = createFrameHeader('0'.repeat(36), 0, 10)
  expect(header.length + 10).toBe(59)
  expect(header.readUInt32BE(2)).toBe(53)
})

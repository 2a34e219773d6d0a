import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'

import { linuxPower, readBattery } from './linuxPower'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'vorelith-power-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
})

it.each([
  ['a battery in use', { type: 'Battery', status: 'Discharging' }, true],
  ['a battery that is charged', { type: 'Battery', status: 'Charging' }, false],
  ['the battery of a mouse', { type: 'Battery', status: 'Discharging', scope: 'Device' }, false],
])('reads %s', async (_, files, expected) => {
  mkdirSync(path.join(folder, 'BAT0'))
  for (const [name, text] of Object.entries(files))
    writeFileSync(path.join(folder, 'BAT0', name), `${text}\n`)
  expect(await readBattery(folder)).toBe(expected)
  expect(await readBattery(path.join(folder, 'missing'))).toBeUndefined()
})

/** Takes the place of the login manager on a bus and sends its signals. */
const LOGIN_MANAGER = `
  use Net::DBus; use Net::DBus::Service; use Net::DBus::Binding::Message::Signal;
  my $bus = Net::DBus->new($ENV{DBUS_SYSTEM_BUS_ADDRESS});
  Net::DBus::Service->new($bus, 'org.freedesktop.login1');
  $| = 1; print "ready\\n";
  while (<STDIN>) {
    my ($member, $value) = split;
    my $signal = Net::DBus::Binding::Message::Signal->new(object_path => '/org/freedesktop/login1',
      interface => 'org.freedesktop.login1.Manager', signal_name => $member);
    $signal->iterator(1)->append_boolean($value);
    $bus->get_connection->send($signal); $bus->get_connection->flush;
  }`

const programs = [
  ['gdbus', 'help'],
  ['dbus-daemon', '--version'],
  ['perl', '-MNet::DBus', '-e1'],
] as const
const isMissing = programs.some(([program, ...args]) => spawnSync(program, args).status !== 0)

describe.skipIf(isMissing)('with a message bus', () => {
  it('hears the login manager, and leaves no process behind', async () => {
    const address = `unix:path=${folder}/bus`
    const bus = spawn('dbus-daemon', ['--session', '--nofork', `--address=${address}`, '--print-address'])
    await once(bus.stdout, 'data')
    // The lock itself needs a system that runs systemd.
    writeFileSync(
      path.join(folder, 'systemd-inhibit'),
      '#!/bin/sh\nwhile case "$1" in --*) true;; *) false;; esac; do shift; done\nexec "$@"\n',
    )
    chmodSync(path.join(folder, 'systemd-inhibit'), 0o755)
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
    vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', address)
    const manager = spawn('perl', ['-e', LOGIN_MANAGER], { stdio: ['pipe', 'pipe', 'inherit'] })
    onTestFinished(() => {
      vi.unstubAllEnvs()
      for (const child of [manager, bus]) child.kill()
    })
    await once(manager.stdout, 'data')

    const countMonitors = () => execFileSync('ps', ['-eo', 'args']).toString().split('gdbus monitor').length
    const before = countMonitors()
    const heard: string[] = []
    const watch = linuxPower.watch((signal) => heard.push(signal))
    await vi.waitFor(() => {
      manager.stdin.write('PrepareForSleep 1\n')
      expect(heard).toContain('suspend')
    })
    heard.length = 0
    manager.stdin.write('PrepareForSleep 0\nPrepareForShutdown 1\n')
    await vi.waitFor(() => expect(heard.slice(-2)).toEqual(['resume', 'shutdown']))
    watch.dispose()
    await vi.waitFor(() => expect(countMonitors()).toBe(before))
  })
})

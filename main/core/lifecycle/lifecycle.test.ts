import { type MessageEvent, messages, type Page } from '@runtime'
import { beforeEach, describe, expect, it, vi } from 'vitest'

import { testApp } from '@tests/support/testApp'

import {
  BaseService,
  Conditions,
  DependsOn,
  Emitter,
  ErrorHandling,
  Injectable,
  LifecycleEvents,
  LifecycleManager,
  Phase,
  type ServiceClass,
  ServiceContainer,
  ServiceInitError,
  ServicePhase,
} from './'

/** What the services of a test did, in order. */
const log: string[] = []

beforeEach(() => {
  log.length = 0
  ServiceContainer.reset()
  LifecycleManager.reset()
})

class Recorder extends BaseService {
  protected override onInit(): void | Promise<void> {
    log.push(`+${this.constructor.name}`)
  }
  protected override onStop(): void {
    log.push(`-${this.constructor.name}`)
  }
}

/** c depends on b, b on a. */
function chain(): Record<'a' | 'b' | 'c', ServiceClass> {
  @Injectable('a')
  class a extends Recorder {}
  @Injectable('b')
  @DependsOn(['a'])
  class b extends Recorder {}
  @Injectable('c')
  @DependsOn(['b'])
  class c extends Recorder {}
  return { c, a, b }
}

async function start(services: Record<string, ServiceClass>): Promise<LifecycleManager> {
  for (const service of Object.values(services)) ServiceContainer.getInstance().register(service)
  const manager = LifecycleManager.getInstance()
  await manager.startPhase(Phase.WhenReady)
  return manager
}

describe('the whole program', () => {
  it('stops services in the reverse of their start, and starts them again on the same profile', async () => {
    const app = await testApp({ services: chain() })
    await app.restart()
    await app.stop()
    expect(log.join(' ')).toBe('+a +b +c -c -b -a +a +b +c -c -b -a')
  })

  it('stops what has started when the end comes in the middle of the start', async () => {
    const manager = LifecycleManager.getInstance()
    manager.on(LifecycleEvents.ALL_SERVICES_READY, () => log.push('all ready'))
    const starting = start(chain()).then(() => manager.allReady())
    await vi.waitFor(() => expect(log).toEqual(['+a']))
    await manager.stopAll()
    await starting
    expect(log).toEqual(['+a', '-a'])
  })

  it('lets the layer of a failing service settle, then ends the phase', async () => {
    @Injectable('a')
    class a extends Recorder {}
    @Injectable('b')
    @DependsOn(['a'])
    @ErrorHandling('fail-fast')
    class b extends BaseService {
      protected override onInit(): void {
        throw new Error('no disk')
      }
    }
    @Injectable('c')
    @DependsOn(['a'])
    class c extends Recorder {
      protected override async onInit(): Promise<void> {
        await new Promise((resolve) => setTimeout(resolve, 5))
        await super.onInit()
      }
    }
    @Injectable('d')
    @DependsOn(['b'])
    class d extends Recorder {}

    await expect(start({ a, b, c, d })).rejects.toThrow(new ServiceInitError('b', new Error('no disk')))
    expect(log).toEqual(['+a', '+c'])
    expect(LifecycleManager.getInstance().getInitializationOrder()).toEqual([])
  })

  it('goes on without a service that may fail, and releases what it had opened', async () => {
    const released = vi.fn()
    @Injectable('Optional')
    class Optional extends BaseService {
      protected override onInit(): void {
        this.registerDisposable(released)
        throw new Error('not today')
      }
      protected override onAllReady(): void {
        log.push('all ready')
      }
    }
    const errors: unknown[] = []
    LifecycleManager.getInstance().on(LifecycleEvents.SERVICE_ERROR, (event) => errors.push(event))
    const manager = await start({ Optional, ...chain() })
    expect(errors).toEqual([{ name: 'Optional', state: 'stopped', error: new Error('not today') }])
    expect(released).toHaveBeenCalledOnce()
    manager.allReady()
    expect(log).not.toContain('all ready')
    expect(ServiceContainer.getInstance().getInstance('Optional')).toMatchObject({ isReady: false })
    expect(manager.getInitializationOrder()).toContain('Optional')
  })

  it('never makes a service whose conditions do not hold, and says so in the summary', async () => {
    const name = 'ServiceWithANameOfExactlyFortyCharacters'
    @Injectable(name)
    @ServicePhase(Phase.Background)
    @Conditions([() => false])
    class Excluded extends Recorder {}
    const manager = await start({ Excluded, ...chain() })
    expect(log).toEqual(['+a', '+b', '+c'])
    expect(() => ServiceContainer.getInstance().get(name)).toThrow('does not exist on this system')

    const summary = manager.getBootstrapSummary(12.3456, 1).split('\n')
    expect(summary[0]).toBe(`+${'-'.repeat(62)}+`)
    expect(summary).toContain(`|${'  Total: 3 services in 12.346ms'.padEnd(62)}|`)
    expect(summary).toContain(`|    ${name} C     Excluded   |`)
    expect(summary).toContain(`|${'  (C)onditional: 1  |  (A)ctivatable: 0'.padEnd(62)}|`)
  })

  it('explains two services that need each other while they are made', () => {
    const container = ServiceContainer.getInstance()
    @Injectable('Hen')
    class Hen extends BaseService {
      egg = container.get('Egg')
    }
    @Injectable('Egg')
    class Egg extends BaseService {
      hen = container.get('Hen')
    }
    container.register(Hen)
    container.register(Egg)
    expect(() => container.get('Hen')).toThrow('need each other')
  })
})

describe('a single service and those that depend on it', () => {
  it('stops and starts them in order', async () => {
    const manager = await start(chain())
    await manager.stop('a')
    await manager.start('a')
    expect(log.join(' ')).toBe('+a +b +c -c -b -a +a +b +c')
  })

  it('starts what a stopped service needs, and nothing twice', async () => {
    const manager = await start(chain())
    await manager.stop('a')
    log.length = 0
    await manager.start('c')
    expect(log).toEqual(['+a', '+b', '+c'])
  })

  it('pauses all of them or none', async () => {
    class Pausable extends BaseService {
      protected override onPause(): void {
        log.push(`pause ${this.constructor.name}`)
      }
      protected override onResume(): void {
        log.push(`resume ${this.constructor.name}`)
      }
    }
    @Injectable('base')
    class base extends Pausable {}
    @Injectable('above')
    @DependsOn(['base'])
    class above extends Pausable {}
    const manager = await start({ base, above })
    await manager.pause('base')
    await manager.resume('base')
    expect(log).toEqual(['pause above', 'pause base', 'resume base', 'resume above'])

    @Injectable('stubborn')
    @DependsOn(['base'])
    class stubborn extends BaseService {}
    ServiceContainer.getInstance().register(stubborn)
    await ServiceContainer.getInstance().get('stubborn')._doInit()
    log.length = 0
    await manager.pause('base')
    expect(log).toEqual([])
  })
})

describe('what a service owns', () => {
  const sender = { kind: 'window' } as Page
  const foreign: MessageEvent = { sender, senderFrame: { url: 'https://example.com/', parent: null } }

  it('is released when it stops, latest first, also when a part of it fails', async () => {
    @Injectable('Owner')
    class Owner extends BaseService {
      readonly changed = this.registerDisposable(new Emitter<string>())
      protected override onInit(): void {
        this.ipcHandle('Test_Channel', () => 'answer', { checkSender: false })
        this.registerDisposable(() => log.push('first'))
        this.registerDisposable(() => {
          throw new Error('stuck')
        })
        this.registerDisposable(() => log.push('last'))
      }
    }
    const owner = new Owner()
    await owner._doInit()
    owner.changed.event((text) => log.push(text))
    owner.changed.fire('heard')
    await owner._doStop()
    owner.changed.fire('unheard')
    expect(log).toEqual(['heard', 'last', 'first'])
    await expect(messages.request(foreign, 'Test_Channel', [])).rejects.toThrow('Nobody answers')
    await owner._doInit()
    expect(await messages.request(foreign, 'Test_Channel', [])).toBe('answer')
    await owner._doDestroy()
  })

  it('answers on its channels only pages of ours', async () => {
    @Injectable('Guarded')
    class Guarded extends BaseService {
      protected override onInit(): void {
        this.ipcHandle('Test_Ask', () => log.push('asked'))
        this.ipcOn('Test_Tell', () => log.push('told'))
      }
    }
    await using _app = await testApp({ services: { Guarded } })
    await expect(messages.request(foreign, 'Test_Ask', [])).rejects.toThrow('untrusted sender')
    messages.deliver(foreign, 'Test_Tell', [])
    expect(log).toEqual([])
  })

  it('follows a switch that is flipped faster than it works', async () => {
    @Injectable('Switchable')
    class Switchable extends BaseService {
      protected override async onActivate(): Promise<void> {
        await new Promise((resolve) => setTimeout(resolve, 5))
        log.push('on')
      }
      protected override onDeactivate(): void {
        log.push('off')
      }
      flip = async (): Promise<void> => {
        await Promise.all([this.activate(), this.deactivate(), this.activate(), this.activate()])
      }
    }
    const service = new Switchable()
    await service._doInit()
    await service.flip()
    expect(log).toEqual(['on', 'off', 'on'])
    await service._doStop()
    expect(log.at(-1)).toBe('off')
    expect(service.isActivated).toBe(false)
  })
})

import { loggerService } from '../../core/logger'
import { getWindowTypeMetadata, type PoolConfig, type SingletonConfig, type WindowType } from './windowTypes'

const logger = loggerService.withContext('WindowManager')

/** What a type's configuration comes down to; a type with one window has a pool of one. */
export interface PoolSettings {
  lifecycle: 'singleton' | 'pooled'
  /** Idle windows that are made after the start. */
  warmupSize: number
  /** Idle windows that are made after each opening. */
  standbySize: number
  /** The least number of windows, open ones included, once one has been closed. */
  backfillSize: number
  /** The most windows, open ones included, among which a closed one is kept; 0 keeps none. */
  recycleMaxSize: number
  /** Idle windows that time doesn't take. */
  floor: number
  /** 0: never. */
  inactivityTimeoutMs: number
  /** 0: never. */
  decayIntervalMs: number
}

/** None for a type whose windows end when they are closed. Logs settings that contradict themselves. */
export function poolSettingsOf(type: WindowType): PoolSettings | undefined {
  const metadata = getWindowTypeMetadata(type)
  if (metadata.lifecycle === 'pooled') return settingsOfPool(type, metadata.poolConfig)
  if (metadata.lifecycle === 'singleton' && metadata.singletonConfig) {
    return settingsOfSingleton(type, metadata.singletonConfig)
  }
  return undefined
}

function settingsOfPool(type: WindowType, config: PoolConfig): PoolSettings {
  const { initialSize, standbySize = 0, recycleMinSize = 0, recycleMaxSize = 0 } = config
  const { inactivityTimeout = 300, decayInterval = 60 } = config
  const { warmup = standbySize || initialSize ? 'eager' : 'lazy' } = config
  if (recycleMinSize && !recycleMaxSize) {
    logger.warn(
      'Pool config: recycleMinSize is set without recycleMaxSize — recycling is disabled, recycleMinSize has no effect',
      { type, recycleMinSize, recycleMaxSize },
    )
  }
  if (!standbySize && !recycleMinSize && !recycleMaxSize && !initialSize) {
    logger.warn(
      'Pool config: all pool sizes are zero/undefined — consider using lifecycle: "default" instead',
      { type },
    )
  }
  const isEager = warmup === 'eager'
  return {
    lifecycle: 'pooled',
    warmupSize: isEager ? (initialSize ?? Math.max(standbySize, recycleMinSize)) : 0,
    standbySize,
    backfillSize: isEager || standbySize ? 0 : (initialSize ?? recycleMinSize),
    recycleMaxSize,
    floor: recycleMinSize,
    inactivityTimeoutMs: inactivityTimeout * 1_000,
    decayIntervalMs: decayInterval * 1_000,
  }
}

function settingsOfSingleton(type: WindowType, { warmup, retentionTime = 0 }: SingletonConfig): PoolSettings {
  const isValid = Number.isInteger(retentionTime) && retentionTime >= -1
  if (!isValid) {
    logger.warn('Singleton config: invalid retentionTime, falling back to undefined', { type, retentionTime })
  }
  const retention = isValid ? retentionTime : 0
  const isEager = warmup === 'eager'
  if (isEager && !retention) {
    logger.warn(
      'Singleton config: warmup "eager" without retentionTime will destroy the hidden instance on first close. Use retentionTime: -1 to keep forever, or a positive number to keep for N seconds.',
      { type },
    )
  }
  return {
    lifecycle: 'singleton',
    warmupSize: isEager ? 1 : 0,
    standbySize: 0,
    backfillSize: 0,
    recycleMaxSize: retention ? 1 : 0,
    floor: isEager || retention === -1 ? 1 : 0,
    inactivityTimeoutMs: Math.max(0, retention) * 1_000,
    decayIntervalMs: 0,
  }
}

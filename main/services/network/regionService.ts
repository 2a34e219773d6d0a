import { z } from 'zod'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { findServiceSetting } from '../../core/serviceSettings'

const logger = loggerService.withContext('RegionService')

const LOOK_UP_MS = 5000
const VALID_MS = 600_000
const DEFAULT_SERVICE = 'https://api.ipinfo.io/lite/me'

const answer = z.object({ country_code: z.string().regex(/^[a-z]{2}$/i) })

/**
 * The country from which the internet sees the user, for whoever chooses between mirrors. The look-up service wants a
 * token (IPINFO_TOKEN); without one nobody is asked.
 */
export class RegionService {
  private known: { country: string; proxyKey: string | null; until: number } | undefined
  private detection: Promise<string | null> | undefined

  /** Null when it can't be found out. */
  async getCountry(): Promise<string | null> {
    const proxyKey = application.get('ProxyService').appliedProxyKey
    if (this.known?.proxyKey === proxyKey && Date.now() < this.known.until) return this.known.country
    this.detection ??= this.detect(proxyKey).finally(() => (this.detection = undefined))
    return this.detection
  }

  async isInChina(): Promise<boolean> {
    return (await this.getCountry())?.toLowerCase() === 'cn'
  }

  private async detect(proxyKey: string | null): Promise<string | null> {
    const token = findServiceSetting('IPINFO_TOKEN')
    if (!token) return null
    const url = new URL(process.env.IPINFO_URL || DEFAULT_SERVICE)
    url.searchParams.set('token', token)
    try {
      const response = await fetch(url, { signal: AbortSignal.timeout(LOOK_UP_MS) })
      if (!response.ok) throw new Error(`IP info request failed with HTTP ${response.status}`)
      const parsed = answer.safeParse(await response.json())
      if (!parsed.success) throw new Error('IP info response missing country_code')
      const { country_code: country } = parsed.data
      logger.info(`Detected user IP address country: ${country}`)
      this.known = { country, proxyKey, until: Date.now() + VALID_MS }
      return country
    } catch (error) {
      // The next call tries again. A country that is only guessed would choose mirrors that are slow elsewhere.
      logger.error('Failed to get IP address information:', error)
      return null
    }
  }
}

export const regionService = new RegionService()

import { DbService } from './data/db/DbService'
import { CacheService } from './data/CacheService'
import { PreferenceService } from './data/PreferenceService'
import { ThemeService } from './services/desktop/ThemeService'
import { WindowManager } from './services/windows/WindowManager'
import { MainWindowService } from './services/windows/MainWindowService'

/**
 * What the first window needs: it opens with these alone, and its page loads while the services of `serviceList.ts` do.
 * Whatever they import makes every start longer.
 */
export const firstServices = {
  DbService,
  CacheService,
  PreferenceService,
  ThemeService,
  WindowManager,
  MainWindowService,
}

import { nativeTheme, type ThemeSource } from '@runtime'

import type { NativeThemeName } from '@shared/ipc/system'

import { application } from '../../core/application'
import { BaseService, DependsOn, Injectable, Phase, ServicePhase } from '../../core/lifecycle'

const SOURCES: readonly unknown[] = ['light', 'dark', 'system']

/** Makes the desktop's colours follow the user's choice, and tells the pages when they change. */
@Injectable('ThemeService')
@ServicePhase(Phase.BeforeReady)
@DependsOn(['PreferenceService'])
export class ThemeService extends BaseService {
  protected override onInit(): void {
    const preferences = application.get('PreferenceService')
    const chosen = preferences.get('ui.theme_mode')
    if (!SOURCES.includes(chosen)) void preferences.set('ui.theme_mode', 'system')
    nativeTheme.source = SOURCES.includes(chosen) ? chosen : 'system'

    this.registerDisposable(
      nativeTheme.onUpdated(() =>
        application.getReady('IpcApiService')?.broadcast('system.native_theme_updated', currentTheme()),
      ),
    )
    this.registerDisposable(
      preferences.subscribeChange('ui.theme_mode', (mode: ThemeSource) => (nativeTheme.source = mode)),
    )
  }
}

export function currentTheme(): NativeThemeName {
  return nativeTheme.shouldUseDarkColors ? 'dark' : 'light'
}

import path from 'node:path'

import { createTray, type Tray, type TrayMenuItem } from '@runtime'

import type { CommandItem } from '@shared/command'

import { application } from '../../core/application'
import { t } from '../../core/i18n'
import { BaseService, DependsOn, Injectable, Phase, ServicePhase } from '../../core/lifecycle'
import { PROGRAM_NAME } from '../../core/program'

/** The program's icon beside the clock, where the desktop shows one. A window may hide there only as long as it does. */
@Injectable('TrayService')
@ServicePhase(Phase.WhenReady)
@DependsOn(['PreferenceService', 'MainWindowService', 'CommandService'])
export class TrayService extends BaseService {
  private readonly preferences = application.get('PreferenceService')
  private readonly mainWindow = application.get('MainWindowService')
  private tray: Tray | undefined

  get isShown(): boolean {
    return this.tray?.isShown ?? false
  }

  protected override onInit(): void {
    this.registerDisposable(this.preferences.subscribeChange('app.tray.enabled', () => this.update()))
    const shown = ['app.language', 'feature.quick_assistant.enabled', 'feature.selection.enabled'] as const
    this.registerDisposable(
      this.preferences.subscribeMultipleChanges(shown, () => this.tray?.setMenu(menuItems())),
    )
    this.update()
  }

  protected override onStop(): void {
    this.tray?.remove()
    this.tray = undefined
  }

  private update(): void {
    this.tray?.remove()
    this.tray = this.preferences.get('app.tray.enabled') ? this.create() : undefined
    if (this.tray) void this.tray.settled.then(() => this.keepWindowInReach())
    else this.keepWindowInReach()
  }

  private create(): Tray {
    const tray = createTray({
      title: PROGRAM_NAME,
      icon: path.join(application.getPath('app.root.resources'), 'icon.png'),
      menu: menuItems(),
      onClick: () => this.openByClick(),
    })
    tray.onShownChanged(() => this.keepWindowInReach())
    return tray
  }

  private openByClick(): void {
    const opensQuickAssistant =
      this.preferences.get('feature.quick_assistant.enabled') &&
      this.preferences.get('feature.quick_assistant.open_on_tray_click')
    if (opensQuickAssistant) application.get('CommandService').execute('quick_assistant.toggle')
    else this.mainWindow.toggleMainWindow()
  }

  /** Without the icon nobody could bring a hidden window back. */
  private keepWindowInReach(): void {
    if (!this.isShown) this.mainWindow.showWhenHidden()
  }
}

const menuItems = (): TrayMenuItem[] => [
  { label: t('tray.show_window'), onClick: () => application.get('MainWindowService').showMainWindow() },
  ...application.get('CommandService').listMenu('tray').map(toTrayItem),
  {},
  { label: t('tray.quit'), onClick: () => application.quit() },
]

const toTrayItem = ({ command, label, enabled }: CommandItem): TrayMenuItem => ({
  label,
  isEnabled: enabled,
  onClick: () => application.get('CommandService').execute(command),
})

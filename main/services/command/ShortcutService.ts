import { type AppWindow, type GlobalShortcut, globalShortcuts, type Unsubscribe } from '@runtime'

import {
  evaluateContextExpr,
  findCommandDefinition,
  REGISTERED_KEYBINDINGS,
  resolveCommandKeybinding,
} from '@shared/command'

import { application } from '../../core/application'
import { t } from '../../core/i18n'
import { BaseService, DependsOn, Injectable, Phase, ServicePhase } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('ShortcutService')

const globalKeybindings = REGISTERED_KEYBINDINGS.filter((rule) => rule.global)

/**
 * Asks the desktop for the shortcuts that work everywhere in the system. All others reach our pages by themselves:
 * what the desktop holds can be neither typed nor recorded in them, and some desktops ask the person about each.
 */
@Injectable('ShortcutService')
@ServicePhase(Phase.WhenReady)
@DependsOn(['PreferenceService', 'CacheService', 'CommandService', 'MainWindowService', 'ProtocolService'])
export class ShortcutService extends BaseService {
  private readonly preferences = application.get('PreferenceService')
  private readonly commands = application.get('CommandService')
  private recording: { window: AppWindow; stops: Unsubscribe[] } | undefined
  private held = ''
  private isUpdating = false

  protected override onAllReady(): void {
    const asked = [
      ...globalKeybindings.map((rule) => rule.preferenceKey),
      'feature.quick_assistant.enabled' as const,
      'feature.selection.enabled' as const,
      'app.language' as const,
    ]
    this.registerDisposable(this.preferences.subscribeMultipleChanges(asked, () => this.update()))
    this.update()
  }

  protected override async onStop(): Promise<void> {
    this.recording?.stops.forEach((stop) => stop())
    this.recording = undefined
    if (this.held) await globalShortcuts.set([])
    this.held = ''
  }

  setRecording(window: AppWindow, isRecording: boolean): void {
    if (!isRecording && this.recording?.window !== window) return
    this.recording?.stops.forEach((stop) => stop())
    const end = () => this.setRecording(window, false)
    // A page that is closed or loads anew doesn't say that it has ended.
    const stops = isRecording ? [window.once('closed', end), window.page.once('did-finish-load', end)] : []
    this.recording = isRecording ? { window, stops } : undefined
    this.update()
  }

  /** Several settings may change at once, and a desktop that asks the person should ask once. */
  private update(): void {
    if (this.isUpdating) return
    this.isUpdating = true
    queueMicrotask(() => {
      this.isUpdating = false
      this.register().catch((error: unknown) => logger.error('Could not ask for global shortcuts', error))
    })
  }

  private async register(): Promise<void> {
    if (!this.isReady) return
    const shortcuts = this.recording ? [] : this.listWanted()
    const wish = shortcuts.map((shortcut) => Object.values(shortcut).join()).join('\n')
    if (wish === this.held) return
    this.held = wish
    const answers = await globalShortcuts.set(shortcuts)
    // While keys are recorded, what the desktop said of them stays.
    if (wish !== this.held || this.recording) return
    application.get('CacheService').setShared('shortcut.global_states', Object.fromEntries(answers))
  }

  private listWanted(): GlobalShortcut[] {
    const context = this.commands.getDefaultContext()
    return globalKeybindings.flatMap(({ command, preferenceKey }): GlobalShortcut[] => {
      const { titleKey, enablement } = findCommandDefinition(command)!
      const preference = this.preferences.get(preferenceKey)
      const keybinding = resolveCommandKeybinding({
        command,
        preference,
        context,
        platform: process.platform,
      })
      const isWanted = this.commands.hasHandler(command) && evaluateContextExpr(enablement, context)
      if (!isWanted || !keybinding?.accelerator) return []
      return [
        {
          id: command,
          description: t(titleKey),
          accelerator: keybinding.accelerator,
          onPressed: () => this.commands.execute(command),
        },
      ]
    })
  }
}

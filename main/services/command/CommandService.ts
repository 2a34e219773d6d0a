import type { AppWindow } from '@runtime'

import {
  type CommandContext,
  type CommandId,
  type CommandItem,
  evaluateContextExpr,
  findCommandDefinition,
  type MainProcessCommand,
  type MenuLocation,
  resolveMenu,
} from '@shared/command'

import { application } from '../../core/application'
import { t } from '../../core/i18n'
import { BaseService, DependsOn, Injectable, Phase, ServicePhase } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { openSettingsInMainWindow } from '../windows/mainWindowRequests'
import { handleZoomFactor } from '../windows/zoom'

const logger = loggerService.withContext('CommandService')

type CommandHandler = (window?: AppWindow) => unknown

/** Runs the commands that are not a page's own, whoever asks: a shortcut, the tray or a page. */
@Injectable('CommandService')
@ServicePhase(Phase.WhenReady)
@DependsOn(['PreferenceService', 'MainWindowService'])
export class CommandService extends BaseService {
  private readonly preferences = application.get('PreferenceService')
  private readonly handlers = new Map<CommandId, CommandHandler>()

  protected override onInit(): void {
    this.registerHandler('app.window.show', () => application.get('MainWindowService').toggleMainWindow())
    this.registerHandler('app.settings.open', () => openSettingsInMainWindow('/settings/provider'))
    this.registerHandler('app.zoom.in', () => handleZoomFactor(0.1))
    this.registerHandler('app.zoom.out', () => handleZoomFactor(-0.1))
    this.registerHandler('app.zoom.reset', () => handleZoomFactor(0, true))
  }

  protected override onStop(): void {
    this.handlers.clear()
  }

  /** A later handler replaces an earlier one; the returned function takes back this one alone. */
  registerHandler(command: MainProcessCommand, handler: CommandHandler): () => void {
    this.handlers.set(command, handler)
    return () => {
      if (this.handlers.get(command) === handler) this.handlers.delete(command)
    }
  }

  hasHandler(command: CommandId): boolean {
    return this.handlers.has(command)
  }

  canExecute(command: CommandId, context: CommandContext = this.getDefaultContext()): boolean {
    const definition = findCommandDefinition(command)
    return (
      definition !== undefined &&
      this.hasHandler(command) &&
      evaluateContextExpr(definition.enablement, context)
    )
  }

  /** Never fails and doesn't wait: what a handler does wrong is logged. */
  execute(command: CommandId, window?: AppWindow, context?: CommandContext): void {
    if (!this.canExecute(command, context)) return logger.warn(`Command is not executable: ${command}`)
    const run = async () => this.handlers.get(command)!(window)
    run().catch((error: unknown) => logger.error(`Command handler failed: ${command}`, error))
  }

  /** The commands of a menu that there is somebody for. */
  listMenu(location: MenuLocation): CommandItem[] {
    const context = this.getDefaultContext()
    const getCommandState = (command: CommandId) => ({
      label: t(findCommandDefinition(command)!.titleKey),
      enabled: this.canExecute(command, context),
    })
    const { items } = resolveMenu({ location, context, getCommandState })
    return items.filter((item) => item.type === 'command' && this.hasHandler(item.command)) as CommandItem[]
  }

  /** What conditions of commands, shortcuts and menus may ask for. */
  getDefaultContext(): CommandContext {
    return {
      platform: process.platform,
      'feature.quick_assistant.enabled': this.preferences.get('feature.quick_assistant.enabled'),
      'feature.selection.enabled': this.preferences.get('feature.selection.enabled'),
    }
  }
}

import type { AiSessionView, PendingSettings } from '@shared/ai/session-records.ts'
import type { AiSessionSettingsUpdate } from '@shared/ai/session-spec.ts'
import { ASKS_FIRST } from '@shared/ai-modes.ts'
import type { ThreadAgent } from './thread-agent.ts'
import type { ThreadRecord } from './thread-record.ts'
import { asksNothing } from './thread-rights.ts'

/**
 * Removes settings from those that wait to be applied, if they apply already. Approving a plan, for example, changes the mode.
 */
export function dropReachedSettings(view: AiSessionView): void {
  const { pendingSettings } = view
  if (!pendingSettings || pendingSettings.error) return
  const { appliesAt, ...wanted } = pendingSettings
  const open = Object.entries(wanted).filter(([key, value]) => view[key as keyof typeof wanted] !== value)
  if (open.length === Object.keys(wanted).length) return
  view.pendingSettings = open.length ? { ...Object.fromEntries(open), ...(appliesAt && { appliesAt }) } : null
}

/** Applies the settings that the person chooses for a thread's agent, either at once or with the next turn. */
export class ThreadSettings {
  constructor(
    private readonly record: ThreadRecord,
    private readonly agent: ThreadAgent,
  ) {}

  async change({ extendedContext, ...update }: AiSessionSettingsUpdate, isWorking: boolean): Promise<void> {
    const { record } = this
    if (extendedContext !== undefined) record.change(view => (view.extendedContext = extendedContext))
    const { error: _, ...waiting } = record.view.pendingSettings ?? {}
    const wanted = { ...waiting, ...update }
    if (!isWorking) return await this.apply(wanted)
    const { permissionMode } = update
    const isLess = permissionMode !== undefined && !asksNothing(record.view, permissionMode)
    // If another agent program was chosen before, the new permission mode means nothing to the running one: modes have other names
    // there.
    if (isLess && !update.provider) this.withdrawFullAccess(wanted.provider ? ASKS_FIRST : permissionMode)
    const appliesAt = wanted.provider ? 'idle' : 'nextTurn'
    record.change(view => {
      view.pendingSettings = { ...wanted, appliesAt }
      // The prompts in the queue are sent in the next turns, so they get the new mode.
      const { mode } = update
      if (mode) view.queuedPrompts = view.queuedPrompts.map(prompt => ({ ...prompt, mode }))
      dropReachedSettings(view)
    })
  }
  /**
   * Withdraws full access from the running turn, or what the person has allowed beyond the current mode. They want to be asked
   * from now on, and not only from the next turn.
   */
  private withdrawFullAccess(wanted: string | null): void {
    const { agent, record } = this
    const { session } = agent
    const { permissionMode: current } = record.view
    // Some agents finish the turn in the mode in which it began. The thread keeps showing that mode, and the new one as pending.
    const canFollow = asksNothing(record.view, current) && session?.options.changesWithinTurn !== false
    if (!canFollow && wanted !== current) return
    const permissionMode = wanted === 'agent-default' ? null : wanted
    record.change(view => (view.permissionMode = permissionMode))
    // Applies the mode to the running agent. One that is still starting gets its settings before its turn begins.
    const apply = () => session?.apply({ ...record.view, mode: session.options.mode! }, undefined, true)
    apply()?.catch(({ message: error }: Error) => {
      const refused = { permissionMode, appliesAt: 'restart' as const, error }
      record.change(view => (view.pendingSettings = { ...view.pendingSettings, ...refused }))
    })
  }
  /** Applies waiting settings after a turn. If the agent refused one of them, they wait until it is restarted. */
  async applyWhenIdle(): Promise<void> {
    if (!this.record.view.pendingSettings?.error) await this.applyPending()
  }
  async applyPending(): Promise<void> {
    const { pendingSettings } = this.record.view
    if (pendingSettings) await this.apply(pendingSettings)
  }
  private async apply(wanted: PendingSettings): Promise<void> {
    const { record, agent } = this
    const { provider, appliesAt: _, error: __, ...settings } = wanted
    if (provider && provider !== record.view.provider) {
      void agent.close()
      const unknown = { cliSessionId: null, configOptions: [], availableCommands: [] }
      record.change(view => Object.assign(view, { provider, ...unknown }))
    }
    record.change(view => {
      Object.assign(view, settings)
      if (view.permissionMode === 'agent-default') view.permissionMode = null
      view.pendingSettings = null
    })
    if (!agent.isRunning) return
    try {
      await agent.session?.apply(record.view, undefined, settings.permissionMode !== undefined)
    } catch (error) {
      const pendingSettings = { ...settings, appliesAt: 'restart' as const, error: (error as Error).message }
      record.change(view => (view.pendingSettings = pendingSettings))
    }
  }
}

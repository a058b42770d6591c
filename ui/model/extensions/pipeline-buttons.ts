/*
 * Decides whether a pipeline channel's button is visible and whether its panel is available. Both
 * answers depend on the settings, the loaded summary and the kind of client. The panel needs
 * everything the button needs and is ruled out for a remote control client.
 */
import type { PipelineChannel } from '@shared/extensions/permissions.ts'
import type { PipelineChannelSummary } from '@shared/extensions/pipelines.ts'
import type { AppState } from '../app/app-state.ts'

type State = Pick<AppState, 'pipelinesSummary' | 'settings'>
interface Client {
  isDesktop: boolean
  isRemoteControlClient: boolean
}

export function findPipelineChannel(
  { pipelinesSummary }: Pick<State, 'pipelinesSummary'>,
  channel: PipelineChannel,
): PipelineChannelSummary | undefined {
  // Undefined means either that there is no summary or that it lacks this channel.
  return pipelinesSummary?.channels.find(one => one.channel === channel)
}
/** Whether the button for pipelines is visible. A paired phone shows it, too, although it can't load the data. */
export function isPipelinesButtonVisible(state: State, channel: PipelineChannel, client: Client): boolean {
  const { extensionsEnabled, pipelinesRail, railButtonsHidden } = state.settings
  if (!pipelinesRail || !client.isDesktop || railButtonsHidden.includes(channel)) return false
  // A remote control client skips only the checks in this line; the settings and the desktop check
  // above still apply to it.
  return client.isRemoteControlClient || (extensionsEnabled && !!findPipelineChannel(state, channel))
}
export function isPipelinesPanelAvailable(state: State, channel: PipelineChannel, client: Client): boolean {
  return !client.isRemoteControlClient && isPipelinesButtonVisible(state, channel, client)
}

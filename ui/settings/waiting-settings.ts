/**
 * Settings of features that this version doesn't have. They are stored and travel in files, but nobody is offered a switch
 * that does nothing; a feature that comes takes its lines away.
 */
const WAITING: ReadonlySet<string> = new Set([
  'general.launch-at-login',
  'general.glance-enabled',
  'general.glance-click',
  'general.glance-expand',
  'general.artifact-open',
  'general.recent-artifacts',
  'terminal.block-terminal',
  'terminal.fold-live-line',
  'terminal.cloudflared-path',
  'terminal.tunnel-grace-period',
  'appearance.window-texture-opacity',
  'appearance.pinned-rail-side',
  'appearance.pinned-rail-narrow',
  'appearance.rail-buttons.inbox',
  'appearance.rail-buttons.ai',
  'appearance.rail-buttons.gettingStarted',
  'appearance.rail-buttons.ci',
  'appearance.rail-buttons.cd',
  'ai-usage.rail-button',
  'appearance.active-pane-border-animation',
  'appearance.ai-animations',
])

export function isWaitingSetting(field: string | undefined): boolean {
  return field !== undefined && WAITING.has(field)
}

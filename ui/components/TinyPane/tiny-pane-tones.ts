import type { TinyPaneState, TinyPaneTone } from '@/model/workspace/panes/tiny-pane.ts'

export const TINY_PANE_TONES: Record<TinyPaneTone, string> = {
  neutral: 'bg-muted text-muted',
  primary: 'bg-primary/14 text-primary-strong',
  success: 'bg-success/14 text-success-strong',
  warning: 'bg-warning/14 text-warning-strong',
  error: 'bg-error/14 text-error-strong',
  info: 'bg-info/14 text-info-strong',
  merged: 'bg-merged/14 text-merged',
  inProgress: 'bg-in-progress/14 text-in-progress',
}
export const TINY_PANE_STATES: Record<TinyPaneState, { icon: string; look: string }> = {
  done: { icon: 'i-lucide-check', look: 'text-success' },
  running: { icon: 'i-lucide-loader-circle', look: 'text-primary motion-safe:animate-spin' },
  failed: { icon: 'i-lucide-x', look: 'text-error' },
  pending: { icon: 'i-lucide-circle-dashed', look: 'text-muted' },
}

import type { BadgeProps } from '@nuxt/ui'

export type SegmentTone = 'neutral' | 'primary' | 'warning'

export interface SegmentedOption<T = string | boolean | null> {
  value: T
  label?: string
  icon?: string
  tone?: SegmentTone
  disabled?: boolean
  disabledReason?: string | null
  description?: string
  pending?: boolean
  pendingHint?: string
  bolts?: number
  badge?: string | number
  badgeColor?: BadgeProps['color']
  kbds?: string[]
}

export function segmentTooltip({
  description,
  disabled,
  disabledReason,
  pending,
  pendingHint,
}: SegmentedOption<unknown>): string | undefined {
  const parts = [disabled && disabledReason, description, pending && pendingHint]
  return parts.filter(Boolean).join(' · ') || undefined
}

/*
 * Maps the status of a terminal command to the mood and text color it is shown with, plus a kind
 * and label for interrupted ones.
 */
import type { TerminalBlock } from '@shared/contract/terminals.ts'
import type { StatusFaceKind, StatusFaceMood } from '../../app/status-moods.ts'

interface BlockStatusFace {
  mood: StatusFaceMood
  kind?: StatusFaceKind
  label?: string
  color: string
}
/**
 * Typed by status, so a status without an entry fails to compile.
 */
const FACES: Record<TerminalBlock['status'], BlockStatusFace> = {
  running: { mood: 'running', color: 'text-primary' },
  done: { mood: 'done', color: 'text-success' },
  failed: { mood: 'failed', color: 'text-error' },
  interrupted: { mood: 'idle', kind: 'interrupted', label: 'Interrupted', color: 'text-dimmed' },
}
export const terminalBlockStatusFace = (status: TerminalBlock['status']): BlockStatusFace => FACES[status]

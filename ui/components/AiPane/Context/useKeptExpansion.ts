import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'

/** Remembers what was expanded in a thread while the pane shows another thread. */
export function useKeptExpansion<T extends object>(
  name: 'open-changes' | 'open-steps',
  sessionKey: string | undefined,
  create: () => T,
): T {
  const kept = useWorkspaceDraft(() => (sessionKey ? [name, sessionKey] : null), create)
  const expansion = kept.value.value
  if (!kept.isRestored()) kept.value.value = expansion
  return expansion
}

import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'

/** What is open in a thread stays so in its pane while that shows another thread. */
export function useKeptExpansion<T extends object>(
  name: string,
  sessionKey: string | undefined,
  create: () => T,
): T {
  const kept = useWorkspaceDraft(() => (sessionKey ? [name, sessionKey] : null), create)
  const expansion = kept.value.value
  if (!kept.isRestored()) kept.value.value = expansion
  return expansion
}

import { type AppAiContext, summarizeAppAiContext } from '@/model/assistant/app-ai-contexts.ts'
import { getSettingsTabLabel } from '@/settings/settings-tabs.ts'
import { useVelmora } from '../useVelmora.ts'
import { useAppAiContexts } from './app-ai-context-registry.ts'
import { canUseAppAiAssistant } from './assistant-access.ts'

export function askAppAi({ context, text }: { text?: string; context?: AppAiContext }): void {
  const store = useVelmora()
  if (!canUseAppAiAssistant(store.state.settings)) return
  if (context) useAppAiContexts().registerContext(context)
  store.startRailThread({ text, ...(context && { context: summarizeAppAiContext(context) }) })
}
export function askAppAiAboutSettings(text: string, tab: string | null): void {
  const label = tab ? `Settings › ${getSettingsTabLabel(tab)}` : 'Settings'
  askAppAi({ text, context: { contextId: 'settings', kind: 'settings', label, tab } })
}

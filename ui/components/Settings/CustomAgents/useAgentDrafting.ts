/*
 * Lets an AI model draft a custom agent from a description or tighten existing instructions. Both
 * requests go through a guard, which admits one at a time, turns errors into a toast and drops
 * results that are no longer wanted. A generation number decides that: starting, cancelling and
 * disposing all raise it, and a task counts as current only while its own number is the latest.
 */
import { toErrorMessage } from '@shared/errors.ts'
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { onScopeDispose, type Ref, ref } from 'vue'
import { useAgentOptions } from '@/components/AiPane/Settings/useAgentOptions.ts'
import { agentDraftFromJson } from '@/model/agents/agent-draft-json.ts'
import { createAgentDraft } from '@/model/agents/agent-drafts.ts'
import { skillFolder } from '@/model/agents/skills.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { useSkills } from '@/store/agents/skills.ts'
import { ephemeralReplyInstruction, runEphemeralAiRequest } from '@/store/ai/prompts/one-shot-requests.ts'
import { appAiPromptModel } from '@/store/ai/rail-thread-creation.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const TIMEOUT_MS = 120_000
/**
 * The runtimes and skills that this text calls supplied are sent as JSON in the prompt, together
 * with the description.
 */
const DRAFT =
  'Draft a custom agent matching the description. Return JSON only: {name, handle, description, avatar:{icon,color}, runtime, model?, effort?, speed?, instructions, toolPreset, skills}. Name and instructions are required strings. Handle: lowercase letters, digits, dashes, at most 32; never orvo. Avatar: Lucide icon and color blue/green/teal/purple/amber/pink/orange/gray. Runtime must come from supplied runtimes. Omit unknown model/effort/speed; speed is a tier id such as fast, omitted for standard. toolPreset: read-only, standard or full-access; choose least privilege matching intent. Skills: only relevant supplied names. Instructions must preserve user intent and include a concise report format.'
/**
 * The reply replaces the instructions as it is, apart from trimming, so code fences would end up
 * in the agent.
 */
const IMPROVE =
  'Rewrite these agent instructions. Preserve intent, constraints, literal template variables and permissions. Tighten wording and add a concise report format. Return only the replacement Markdown without code fences.'

export interface AgentDrafting {
  busy: Readonly<Ref<boolean>>
  draft: (description: string) => Promise<AgentDefinition | null>
  improve: (instructions: string) => Promise<string | null>
  cancel: () => void
}

export function useAgentDrafting(): AgentDrafting {
  const { state } = useVelmora()
  const skills = useSkills()
  const toasts = useToastQueue()
  const agents = useAgentOptions(() => state.settings, state)
  const busy = ref(false)
  let generation = 0
  let isDisposed = false
  // Doesn't stop the request, but makes its result and its errors count for nothing. If a task
  // runs as number 1, cancelling raises the generation to 2, and the task returns null when it
  // ends.
  const cancel = () => {
    generation++
  }
  onScopeDispose(() => {
    isDisposed = true
    cancel()
  })

  // Returns null if another task is running, the scope is disposed, the task was cancelled or it
  // failed. Callers therefore can't tell these cases apart, and only a failure of the current task
  // shows a toast.
  async function guard<T>(task: (isCurrent: () => boolean) => Promise<T | null>): Promise<T | null> {
    if (busy.value || isDisposed) return null
    busy.value = true
    const own = ++generation
    const isCurrent = () => own === generation
    try {
      const result = await task(isCurrent)
      return isCurrent() ? result : null
    } catch (error) {
      if (isCurrent())
        toasts.add({ title: 'Could not draft with Orvo', description: toErrorMessage(error), color: 'error' })
      return null
    } finally {
      // Cleared only when the task has ended, even after a cancel, so two requests never overlap.
      busy.value = false
    }
  }
  async function ask(prompt: string, task: string): Promise<string> {
    const { model, provider } = appAiPromptModel(state.settings)
    // Reaches the person as a toast, because the guard catches it.
    if (!provider) throw new Error('Choose an AI agent in Settings')
    return await runEphemeralAiRequest({
      agentId: provider,
      model,
      cwd: await invokeBackend('get_home_directory'),
      label: 'agent-drafting',
      threadPrefix: 'agent-drafting',
      purpose: 'Agent drafting',
      prompt,
      timeoutMs: TIMEOUT_MS,
      systemPrompt: `${ephemeralReplyInstruction}\n\n${task}`,
    })
  }

  return {
    busy,
    cancel,
    draft: description =>
      guard(async isCurrent => {
        await skills.refresh()
        // Refreshing the skills takes time. If the task was cancelled meanwhile, no AI request is
        // started.
        if (!isCurrent()) return null
        const offered = skills.skills.map(skill => ({
          name: skillFolder(skill),
          description: skill.description,
        }))
        const runtimes = agents.value.map(({ value }) => value).filter(id => !id.includes('#'))
        const reply = await ask(JSON.stringify({ description, skills: offered, runtimes }), DRAFT)
        // The parser gets each folder name once, even if several skills share it, and the same
        // runtimes that the model was offered.
        const names = [...new Set(offered.map(({ name }) => name))]
        const made = agentDraftFromJson(reply, names, runtimes)
        // A cancelled task must not show the warning below, even if its reply couldn't be parsed.
        if (made || !isCurrent()) return made
        toasts.add({
          title: 'Could not parse agent draft',
          description: 'Opened a blank draft with your description.',
          color: 'warning',
        })
        // The description is kept, so that the person needn't type it again after an unusable
        // reply.
        return { ...createAgentDraft(), description }
      }),
    improve: instructions =>
      guard(async () => {
        const better = (await ask(instructions, IMPROVE)).trim()
        // A reply of nothing but whitespace counts as a failure, so it can't wipe the existing
        // instructions.
        if (!better) throw new Error('Orvo returned empty instructions')
        return better
      }),
  }
}

export const DEFAULT_AGENT_ID = 'claude-acp'
export const BUILTIN_AGENTS = [{ id: 'omp', name: 'Oh My Pi', icon: null, iconSvg: null }] as const
export interface NamedAgent {
  id: string
  name: string
}
export function findBuiltinAgent(id: string): (typeof BUILTIN_AGENTS)[number] | null {
  return BUILTIN_AGENTS.find(agent => agent.id === id) ?? null
}
export function agentDisplayName(id: string, agents: readonly NamedAgent[]): string {
  return agents.find(agent => agent.id === id)?.name ?? findBuiltinAgent(id)?.name ?? id
}

function isValidAgentProfileSlug(text: string): boolean {
  return /^(?=.{1,32}$)[a-z0-9]+(-[a-z0-9]+)*$/.test(text)
}

/** Splits an agent id such as "agent#work", which also names one of the agent's sign-ins. */
export function parseAgentProfileId(id: string): { base: string; profile: string | null } {
  const mark = id.indexOf('#')
  const profile = id.slice(mark + 1)
  return mark > 0 && isValidAgentProfileSlug(profile)
    ? { base: id.slice(0, mark), profile }
    : { base: id, profile: null }
}
export function baseAgentId(id: string): string {
  return parseAgentProfileId(id).base
}
/**
 * The default agent in a project. The default may name one of the agent's accounts, but a project with an account of its own uses
 * that one: the work of one client must not run on another's.
 */
export function defaultAgentIn(
  settings: {
    defaultAiProvider?: string
    agentAccountDefaults?: Readonly<Record<string, Readonly<Record<string, string>>>>
  },
  projectId: string | null | undefined,
): string {
  const agentId = settings.defaultAiProvider || DEFAULT_AGENT_ID
  const base = baseAgentId(agentId)
  return settings.agentAccountDefaults?.[projectId ?? '']?.[base] ? base : agentId
}
export function slugify(name: string): string {
  return name
    .toLowerCase()
    .trim()
    .replace(/[^a-z0-9_\s-]/g, '')
    .replace(/[\s_]+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '')
}
export function buildAgentProfileId(base: string, name: string): string | null {
  const slug = slugify(name)
  return base && !base.includes('#') && isValidAgentProfileSlug(slug) ? `${base}#${slug}` : null
}
export function isBuiltinAgentId(id: unknown): boolean {
  return typeof id === 'string' && BUILTIN_AGENTS.some(agent => agent.id === baseAgentId(id))
}

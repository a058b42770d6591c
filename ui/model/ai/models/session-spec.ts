/*
 * Builds the spec for a thread's agent from the session record and the turn limit in the settings.
 * Most fields are copied unchanged; the turn limit, permission mode and system prompt depend on
 * the provider, and missing values get a default or null. The result is a new object, and the
 * session isn't changed.
 */
import type { AiSession } from '@shared/ai/session-records.ts'
import type { AiSessionSpec } from '@shared/ai/session-spec.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { isOmpAgentId } from '../../agents/agents.ts'
import { AGENT_DEFAULT_PERMISSION_MODE } from './permission-modes.ts'

/** Tells agents how to write paths and URLs. The transcript only makes links of these forms. */
const FORMATTING_CONVENTIONS_PROMPT = `Formatting conventions for this workspace:
- Wrap every file or directory path in inline backticks, like \`src/main.ts\`: paths that exist in the project render as clickable links that open the user's editor.
- To cite a location in a file, append the line, and optionally the column, to the path with colons, like \`src/main.ts:12\` or \`src/main.ts:12:5\`.
- Prefer project-relative paths, like \`docs/guide.md\`, over absolute ones unless the file lies outside the workspace, like \`/etc/hosts\`.
- Write external links as full https URLs, like https://example.com/docs, so that they become clickable, and don't obfuscate them.
- Never write escaped paths with a backslash before a forward slash; write a plain forward slash, like \`src/api/routes.ts\`.
- Backticks are mandatory for a path that contains "__" or "*", like \`src/__tests__/a.ts\`: unquoted, Markdown reads those as emphasis and silently rewrites the path.`

/** Returns the page's instructions for a thread's agent. The backend adds the person's own ones. */
function systemPromptOf({ provider, purpose, systemPromptOverride }: AiSession): string | null {
  // This comes before the override is read, so a `systemPromptOverride` has no effect for these
  // providers or for this purpose.
  if (isOmpAgentId(provider) || purpose === 'appAiPrompt') return null
  // An override replaces the formatting conventions rather than adding to them. An empty override
  // counts as none, so the conventions are used.
  return systemPromptOverride || FORMATTING_CONVENTIONS_PROMPT
}

export function buildAiSessionSpec(
  session: AiSession,
  { aiMaxTurns }: Pick<AppSettings, 'aiMaxTurns'>,
): AiSessionSpec {
  // For these agents the turn limit and permission mode are null even if the settings or the
  // session have a value.
  const isOmp = isOmpAgentId(session.provider)
  const { cwd, projectRootPath, label, target, threadId, mode, model, effort, speed, purpose } = session
  // An `aiMaxTurns` of 0 is passed on as 0, since only null and undefined become null. The
  // `purpose` key is left out when it is 'default'.
  return {
    agentId: session.provider,
    cwd,
    projectRootPath,
    label,
    target,
    threadId,
    mode,
    maxTurns: isOmp ? null : (aiMaxTurns ?? null),
    systemPrompt: systemPromptOf(session),
    model,
    effort,
    speed: speed ?? null,
    permissionMode: isOmp ? null : (session.permissionMode ?? AGENT_DEFAULT_PERMISSION_MODE),
    extendedContext: session.extendedContext,
    ...(purpose !== 'default' && { purpose }),
  }
}

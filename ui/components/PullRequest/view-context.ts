/*
 * Hands the forge of a pull request's pane, its capabilities, and the folder and repository for
 * Markdown down the component tree with Vue's provide and inject. The pane calls the provide
 * functions during setup, and components below it read the values with the matching functions.
 * Without a provider, they get a fallback instead of undefined.
 */
import { DEFAULT_FORGE_REF, type ForgeFields, forgeDisplayName } from '@shared/forge-refs.ts'
import type { ForgeCapabilities, ForgeCapabilityKey } from '@shared/pull-requests/forge-accounts.ts'
import {
  computed,
  type ComputedRef,
  hasInjectionContext,
  inject,
  type InjectionKey,
  provide,
  type Ref,
} from 'vue'

// Data that a pull request's pane provides to its components.

export interface PullRequestForgeCapabilities {
  /** Features of the forge. Null means all, and undefined that they aren't known yet. */
  readonly snapshot: ForgeCapabilities | null | undefined
  can: (key: ForgeCapabilityKey) => boolean
}
/**
 * A getter, so that components can read the current value after the pane has changed.
 */
type Text = () => string | null

const CAPABILITIES: InjectionKey<PullRequestForgeCapabilities> = Symbol('pullRequestForgeCapabilities')
const ORIGIN: InjectionKey<Readonly<Ref<ForgeFields>>> = Symbol('pullRequestForgeOrigin')
const MARKDOWN_CWD: InjectionKey<Text> = Symbol('pullRequestMarkdownCwd')
const MARKDOWN_REPO: InjectionKey<Text> = Symbol('pullRequestMarkdownRepo')

/** `snapshot` may be a getter, because the pane may change to another forge. */
export const providePullRequestForgeCapabilities = (capabilities: PullRequestForgeCapabilities): void =>
  provide(CAPABILITIES, capabilities)
export const providePullRequestForgeOrigin = (origin: Readonly<Ref<ForgeFields>>): void =>
  provide(ORIGIN, origin)
export const providePullRequestMarkdownCwd = (cwd: Text): void => provide(MARKDOWN_CWD, cwd)
export const providePullRequestMarkdownRepo = (repoFullName: Text): void =>
  provide(MARKDOWN_REPO, repoFullName)

/**
 * Allows everything, in line with a null `snapshot`. File uploads still stay off, because
 * `useForgeAttachmentUploads` also requires a snapshot.
 */
const ANYTHING: PullRequestForgeCapabilities = { snapshot: null, can: () => true }
const NONE: Text = () => null

/**
 * Outside of setup or another injection context, `inject` would only warn, so the fallback is
 * returned directly. A fallback that is a function, such as `NONE`, is returned and not called,
 * because `inject` treats a default as a factory only when told to.
 */
function read<T>(key: InjectionKey<T>, fallback: T): T {
  return hasInjectionContext() ? inject(key, fallback) : fallback
}
export const usePullRequestForgeCapabilities = (): PullRequestForgeCapabilities =>
  read(CAPABILITIES, ANYTHING)
export const injectPullRequestForgeOrigin = (): Readonly<Ref<ForgeFields>> =>
  read(
    ORIGIN,
    computed(() => DEFAULT_FORGE_REF),
  )
export const usePullRequestMarkdownCwd = (): Text => read(MARKDOWN_CWD, NONE)
export const usePullRequestMarkdownRepo = (): Text => read(MARKDOWN_REPO, NONE)

export function usePullRequestForgeName(): ComputedRef<string> {
  const origin = injectPullRequestForgeOrigin()
  return computed(() => forgeDisplayName(origin.value))
}

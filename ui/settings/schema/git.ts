/*
 * Builds the schema entries for Git, along with those for pull request polling, workspace
 * templates and remote control, which name their own sections. Simple values use the rule helpers,
 * while nested ones have a normalizer that also creates their default, or a separate function for
 * it. Settings that hold local folders are marked with portability 'machine'.
 */
import { normalizeForgeAccountRef } from '@shared/forge-refs.ts'
import type { WorktreeCopyPatterns } from '@shared/settings/app-settings.ts'
import { isPlainRecord, mapRecord } from '@shared/value-coercers.ts'
import { choice, clamped, off, on, text, texts, unchecked } from '../rules.ts'
import type { SettingsEntries } from '../schema-engine.ts'
import { defaultRemoteControlPermissions, normalizeRemoteControlPermissions } from '../structured-values.ts'
import { valuesOf } from '../setting-options.ts'
import {
  defaultPaneTemplatePolicies,
  PANE_REUSE_POLICIES,
  TEMPLATE_APPLY_MODES,
} from '../values/pane-policies.ts'

const section = 'git'
/**
 * Both parent directory settings share this entry object, so an option added here applies to both.
 */
const folder = text(section, { portability: 'machine' })

/** Reads the patterns of files that are copied into new worktrees. An invalid value counts as empty. */
function copyPatterns(raw: unknown): WorktreeCopyPatterns {
  // The two parts are read separately: if `allProjects` is invalid, the overrides of the projects
  // are still kept. Anything but a plain record leaves both undefined.
  const { allProjects, projectOverrides } = isPlainRecord(raw) ? raw : {}
  return { allProjects: texts(allProjects), projectOverrides: mapRecord(projectOverrides, texts) }
}

/**
 * The polling interval has 0 as its lower limit and no upper one. It is rounded on submit, so 2.4
 * minutes becomes 2.
 */
export const git = {
  gitAutoFetchEnabled: on(section),
  pullRequestPollIntervalMinutes: clamped('integrations', 5, 0, Infinity, { submit: Math.round }),
  gitAutoFetchIntervalMinutes: unchecked(section, 5),
  gitMaxRecentCommits: unchecked(section, 10),
  gitShowMoreCommitsRow: on(section),
  gitArchiveThreadsOnEnvRemoval: off(section),
  gitClonePreferredCliAccount: {
    default: null,
    section,
    normalize: normalizeForgeAccountRef,
    portability: 'machine',
    remoteWritable: false,
  },
  gitCloneParentDirectory: folder,
  gitWorktreeParentDirectory: folder,
  gitWorktreeCopyPatterns: {
    default: copyPatterns(null),
    section,
    normalize: copyPatterns,
    remoteWritable: false,
  },
  gitCommitMessageProvider: text(section),
  gitCommitMessageModel: text(section),
  gitReuseProjectPane: choice(section, PANE_REUSE_POLICIES, 'sameProject'),
  gitDiffViewMode: choice(section, ['unified', 'split']),
  gitStashIncludeUntracked: off(section),
  defaultWorkspaceTemplateBehavior: choice('templates', valuesOf(TEMPLATE_APPLY_MODES)),
  defaultWorkspaceTemplatePanePolicies: {
    default: defaultPaneTemplatePolicies(),
    section: 'templates',
    // The fallback replaces the value only if it isn't a record at all. Inside a record, a policy
    // other than 'apply' or 'skip' yields undefined, and panes that are absent aren't filled in
    // from the defaults. An empty record therefore stays empty instead of becoming the default
    // policies.
    normalize: (raw, fallback) =>
      isPlainRecord(raw)
        ? mapRecord(raw, policy => (policy === 'apply' || policy === 'skip' ? policy : undefined))
        : fallback,
  },
  remoteControlBaseDirectory: text('remote-control', { portability: 'machine', remoteWritable: false }),
  remoteControlPermissions: {
    default: defaultRemoteControlPermissions(),
    section: 'remote-control',
    normalize: normalizeRemoteControlPermissions,
    remoteWritable: false,
  },
} satisfies Partial<SettingsEntries>

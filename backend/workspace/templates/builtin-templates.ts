/*
 * Defines the ready-made workspace templates. Small functions make panes whose project, folder and
 * label are empty, `split` joins them into a layout tree, and `builtin` puts the tree into the
 * shape of a template. The empty values are filled in by `fromTemplateBinding` when a pane is
 * restored in a project.
 */
import type { WorkspaceTemplate } from '@shared/contract/workspace.ts'
import { createBoundLeaf, createSplitNode } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode, SplitDirection } from '@shared/workspace/layout-types.ts'
import {
  createAiBinding,
  createGitCommitBinding,
  createGitCommitGraphBinding,
  createShellBinding,
} from '@shared/workspace/pane-binding-factories.ts'

/**
 * A function, so that each use gets a leaf of its own, as in "Two agents". The empty provider is
 * replaced by the default agent on restoring, because `followsDefaultProvider` is set.
 */
const agent = () =>
  createBoundLeaf(createAiBinding({ provider: '', followsDefaultProvider: true }, '', '', null))
const terminal = () =>
  createBoundLeaf(createShellBinding({ scope: 'project', projectId: '', groupId: null, label: '', cwd: '' }))
const changes = () => createBoundLeaf(createGitCommitBinding('', '', ''))
const graph = () => createBoundLeaf(createGitCommitGraphBinding('', '', ''))
/**
 * `ratio` has to follow the spread, or the value of the created node could replace it.
 */
const split = (
  direction: SplitDirection,
  ratio: number,
  first: LayoutNode,
  second: LayoutNode,
): LayoutNode => ({
  ...createSplitNode(direction, first, second),
  ratio,
})

function builtin(
  id: string,
  name: string,
  icon: string,
  description: string,
  root: LayoutNode,
): WorkspaceTemplate {
  return {
    id: `builtin:${id}`,
    name,
    icon: `lucide:${icon}`,
    description,
    root,
    createdAt: '',
    updatedAt: '',
    source: { kind: 'builtin' },
  }
}

export const builtinTemplates: readonly WorkspaceTemplate[] = [
  builtin(
    'agent-terminal',
    'Agent and terminal',
    'bot',
    'An agent with a terminal beside it.',
    split('horizontal', 0.55, agent(), terminal()),
  ),
  builtin(
    'build',
    'Build and review',
    'hammer',
    'An agent, its changes and a terminal.',
    split('horizontal', 0.5, agent(), split('vertical', 0.6, changes(), terminal())),
  ),
  builtin(
    'agents',
    'Two agents',
    'users',
    'Two agents side by side.',
    split('horizontal', 0.5, agent(), agent()),
  ),
  builtin(
    'git',
    'Changes and history',
    'git-graph',
    'What changed, beside the commits so far.',
    split('horizontal', 0.5, changes(), graph()),
  ),
]

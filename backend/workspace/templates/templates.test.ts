import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { CommandName, CommandPayload, CommandResult } from '@shared/contract/index.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { createBoundLeaf, createSplitNode, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import {
  createAiBinding,
  createProjectShellBinding,
  createScriptBinding,
} from '@shared/workspace/pane-binding-factories.ts'
import { openBackend, type RunningBackend } from '../../service.ts'
import { putProject } from '../app-data.ts'
import { createTemplateHandlers } from './templates.ts'

let folder: string
let backend: RunningBackend
let handlers: ReturnType<typeof createTemplateHandlers>

function run<N extends CommandName>(name: N, payload: CommandPayload<N>): CommandResult<N> {
  return handlers[name]!(payload) as CommandResult<N>
}
function addProject(id: string, scripts: string[]): Project {
  const path = join(folder, id)
  const group = `${id}:node:`
  const project: Project = {
    id,
    name: id,
    path,
    scriptGroups: [
      {
        id: group,
        label: id,
        path,
        sourceType: 'node',
        scripts: scripts.map(label => ({
          id: `${group}:${label}`,
          label,
          command: label,
          cwd: path,
          sourceType: 'node',
          sourceName: id,
        })),
      },
    ],
  }
  putProject(backend.database.documents, project)
  return project
}
const bindings = (root: LayoutNode | null) => listLayoutPanes(root).map(({ binding }) => binding)
function save(root: LayoutNode, name = 'Mine'): string {
  const built = run('build_workspace_template_root', { root })
  const fields = { templateId: null, name, icon: null, description: null }
  return run('upsert_workspace_template', { ...fields, root: built }).template.id
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-templates-'))
  process.env.ORVO_DATA = folder
  backend = openBackend(() => {})
  handlers = createTemplateHandlers(backend)
})
afterEach(() => {
  delete process.env.ORVO_DATA
  backend.close()
  rmSync(folder, { recursive: true, force: true })
})

it('restores panes in another project, with placeholders for missing ones', () => {
  const shop = addProject('shop', ['dev', 'build:all'])
  const blog = addProject('blog', ['build:all'])
  const script = (name: string) => createBoundLeaf(createScriptBinding(`shop:node::${name}`))
  const thread = createAiBinding('some-agent', shop.path, 'A long talk')
  const root = createSplitNode(
    'vertical',
    createSplitNode('horizontal', script('dev'), script('build:all')),
    createSplitNode('horizontal', createBoundLeaf(thread), createBoundLeaf(createProjectShellBinding(shop))),
  )
  const templateId = save(root)
  const apply = (projectId: string) =>
    run('apply_workspace_template', { templateId, projectId, tabKind: 'workspace', tabName: '' })!.root
  const made = apply(blog.id)
  expect(bindings(made)).toMatchObject([
    { kind: 'unresolvedBinding', projectId: 'blog', originalKind: 'script', hint: { scriptName: 'dev' } },
    { kind: 'script', scriptId: 'blog:node::build:all' },
    { kind: 'ai', provider: 'some-agent', cwd: blog.path, label: 'AI · blog' },
    { kind: 'shell', projectId: 'blog', cwd: blog.path, label: 'blog' },
  ])
  expect(bindings(made)[2]).not.toMatchObject({ threadId: thread.threadId })
  expect(bindings(apply(shop.id))[0]).toEqual(script('dev').binding)

  addProject('blog', ['build:all', 'start'])
  const binding = createScriptBinding('blog:node::start')
  const filled = run('fill_workspace_template_placeholder', { root: made, binding })!
  expect(filled.paneId).toBe(listLayoutPanes(made)[0]!.id)
  expect(bindings(filled.root)[0]).toEqual(binding)
})

it("applies the project's default template to the first pane, unless its kind or project is excluded", () => {
  const shop = addProject('shop', ['dev', 'test'])
  const dev = createScriptBinding('shop:node::dev')
  const test = createScriptBinding('shop:node::test')
  const templateId = save(createSplitNode('horizontal', createBoundLeaf(dev), createBoundLeaf(test)))
  const candidate = (binding = test as Parameters<typeof createBoundLeaf>[0]) =>
    run('get_default_workspace_template_candidate', { tabHasRoot: false, binding: binding! })
  expect(candidate()).toBeNull()
  run('set_default_workspace_template', { templateId })
  expect(candidate()).toMatchObject({ template: { id: templateId }, projectId: 'shop' })
  expect(candidate({ kind: 'taskBoard', projectId: 'shop', label: '' })).toBeNull()
  const { root, paneId } = run('apply_workspace_template_to_pane', {
    templateId,
    projectId: shop.id,
    droppedBinding: test,
    paneId: 'mine',
    tabKind: 'workspace',
    tabName: '',
  })
  expect([paneId, listLayoutPanes(root).map(({ id }) => id === 'mine'), bindings(root)]).toEqual([
    'mine',
    [false, true],
    [dev, test],
  ])
  run('set_project_default_workspace_template', { projectId: 'shop', value: { kind: 'none' } })
  expect(candidate()).toBeNull()
})

it('removes a deleted template from all defaults', () => {
  addProject('shop', [])
  const templateId = save(createBoundLeaf())
  run('set_default_workspace_template', { templateId })
  run('set_project_default_workspace_template', {
    projectId: 'shop',
    value: { kind: 'template', templateId },
  })
  expect(run('delete_workspace_template', { templateId })).toMatchObject({
    templates: [],
    defaultTemplateId: null,
    projectTemplateDefaults: {},
  })
})

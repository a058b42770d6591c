/*
 * Runs the skill store on real folders and links in a temporary folder, which serves as the
 * project. The first test takes one skill from saving to deletion, with foreign and linked entries
 * beside it. The second swaps what a link points to and lists again after each change, as listing
 * reads the disk anew.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Project } from '@shared/contract/workspace.ts'
import { toRealPath } from '@system/places.ts'
import { afterAll, expect, test } from 'vitest'
import { Skills } from './skills.ts'

/**
 * Project folders are compared by their real paths, so a temporary folder reached through a link
 * would count as outside.
 */
const folder = toRealPath(mkdtempSync(join(tmpdir(), 'skills-')))
afterAll(() => rmSync(folder, { recursive: true, force: true }))
const scope = { kind: 'project', projectId: 'shop' } as const
const skills = new Skills(() => [{ id: 'shop', path: folder } as Project])
/**
 * The list also has global skills from the home folder of whoever runs the test, so these are left
 * out.
 */
const ours = () => skills.list().filter(({ dir }) => dir.startsWith(folder))

test("skills can't show or delete anything outside of a project's skill folders", () => {
  const saved = skills.save({ scope, name: 'house style', description: 'Use when: asked', body: 'Be brief.' })
  expect(readFileSync(saved.skillMdPath, 'utf8')).toContain('Be brief.')
  expect(saved).toMatchObject({ name: 'house style', description: 'Use when: asked', readOnly: false })
  expect(() => skills.save({ scope, name: '../out', description: '', body: '' })).toThrow(
    'single folder name',
  )
  expect(() => skills.save({ scope, name: 'house style', description: '', body: '' })).toThrow(
    'already exists',
  )

  const secret = join(folder, 'secret')
  writeFileSync(secret, 'key')
  const home = join(folder, '.orvo', 'skills')
  // Neither link may be listed: here SKILL.md itself is a link, and below, the skill's whole
  // folder is one.
  mkdirSync(join(home, 'linked'))
  symlinkSync(secret, join(home, 'linked', 'SKILL.md'))
  symlinkSync(saved.dir, join(home, 'elsewhere'))
  const foreign = join(folder, '.claude', 'skills', 'docs')
  mkdirSync(foreign, { recursive: true })
  writeFileSync(join(foreign, 'SKILL.md'), '# Docs')
  expect(ours().map(({ name, readOnly }) => [name, readOnly])).toEqual([
    ['house style', false],
    ['docs', true],
  ])
  expect(() => skills.read(secret)).toThrow('no longer exists')
  expect(() => skills.delete(join(foreign, 'SKILL.md'))).toThrow('another tool')
  // The name and the path find the same skill, which is returned once, and the unknown name is
  // dropped.
  expect(skills.findNamed(['gone', 'house style', saved.skillMdPath], scope)).toHaveLength(1)

  skills.delete(saved.skillMdPath)
  expect([existsSync(saved.dir), existsSync(secret)]).toEqual([false, true])
})

test("skills of a project aren't read through a link that leads out of it", () => {
  const [project, other] = ['project', 'other'].map(name => mkdtempSync(join(folder, name))) as [
    string,
    string,
  ]
  const listed = new Skills(() => [{ id: 'shop', path: project } as Project])
  for (const root of [project, other]) {
    mkdirSync(join(root, '.agents', 'skills', 'docs'), { recursive: true })
    writeFileSync(join(root, '.agents', 'skills', 'docs', 'SKILL.md'), '# Docs')
  }
  const link = join(project, '.claude')
  const read = () => listed.list().filter(({ dir }) => dir.startsWith(link))
  // This target is relative, so it resolves to the project's own .agents folder and the skill is
  // listed a second time, under .claude.
  symlinkSync('.agents', link)
  expect(read()).toHaveLength(1)
  rmSync(link)
  symlinkSync(join(other, '.agents'), link)
  expect(read()).toEqual([])
  // Another branch may have a link in place of the whole project.
  rmSync(project, { recursive: true })
  // The project's path now resolves to the other folder, so no skill folder is really inside it.
  symlinkSync(other, project)
  expect(listed.list().filter(({ dir }) => dir.startsWith(project))).toEqual([])
})

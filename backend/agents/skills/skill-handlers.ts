/*
 * Answers requests about skills, and emits skills:changed when a skill is saved or deleted or the
 * folder watch calls back.
 */
import type { Backend, Handlers } from '../../service.ts'
import { FolderWatch } from '../../watch-folders.ts'
import type { Skills } from './skills.ts'

export function createSkillHandlers(backend: Backend, skills: Skills): Handlers {
  const tell = () => backend.emit('skills:changed', null)
  const watch = new FolderWatch(tell)
  return {
    list_skills() {
      watch.follow(skills.listFolders())
      return skills.list()
    },
    read_skill: ({ path }) => skills.read(path),
    save_skill(skill) {
      const saved = skills.save(skill)
      // Emits only after this handler has returned. If saving throws, nothing is emitted.
      setImmediate(tell)
      return saved
    },
    delete_skill({ path }) {
      skills.delete(path)
      setImmediate(tell)
      return null
    },
  }
}

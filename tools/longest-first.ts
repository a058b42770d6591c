import { BaseSequencer, type TestSpecification } from 'vitest/node'

/** Test files that take longer than their size suggests. On a fresh clone files are sorted by size. */
const LONG = [/window\/access/, /agents\/ai-(pane|questions|waiting-prompts)/]

/** Starts long files first. If one of them started last, it would run alone while the other processors are idle. */
export default class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLong = ({ moduleId }: TestSpecification) => LONG.some(name => name.test(moduleId))
    const sorted = await super.sort(files)
    return [...sorted.filter(isLong), ...sorted.filter(file => !isLong(file))]
  }
}

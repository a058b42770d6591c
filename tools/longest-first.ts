import { BaseSequencer, type TestSpecification } from 'vitest/node'

/** Files that take far longer than others of their size, by which a fresh clone is sorted. */
const LONG = [/window\/access/, /agents\/ai-(pane|questions|waiting-prompts)/]

/** A long file that began among the last would end alone, with all other processors idle. */
export default class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLong = ({ moduleId }: TestSpecification) => LONG.some(name => name.test(moduleId))
    const sorted = await super.sort(files)
    return [...sorted.filter(isLong), ...sorted.filter(file => !isLong(file))]
  }
}

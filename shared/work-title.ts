/** The subject for a commit of a task's work. It is made from the proposed subject of the merge, "Merge task#1: …". */
export const workTitle = (message: string): string => message.replace(/^Merge (?=task#\d+: )/, '')

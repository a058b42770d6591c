/** The subject for a commit of a task's work. The proposed message is that of its merge, "Merge task#1: …". */
export const workTitle = (message: string): string => message.replace(/^Merge (?=task#\d+: )/, '')

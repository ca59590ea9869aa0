declare module 'markdown-it-task-lists' {
  const taskLists: (markdownIt: unknown, options?: { enabled?: boolean; label?: boolean }) => void
  export default taskLists
}

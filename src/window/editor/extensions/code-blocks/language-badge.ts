const CODE_LANGUAGE_LABELS: Record<string, string> = {
  javascript: 'JS',
  js: 'JS',
  jsx: 'JS',
  typescript: 'TS',
  ts: 'TS',
  tsx: 'TS',
  python: 'PY',
  py: 'PY',
  rust: 'RS',
  rs: 'RS',
  ruby: 'RB',
  rb: 'RB',
  shell: 'SH',
  bash: 'SH',
  sh: 'SH',
  zsh: 'SH',
  html: 'HTML',
  css: 'CSS',
  json: '{}',
  yaml: 'YML',
  yml: 'YML',
  markdown: 'MD',
  md: 'MD',
  sql: 'SQL',
  go: 'GO',
  java: 'JV',
  kotlin: 'KT',
  swift: 'SW',
  csharp: 'C#',
  cs: 'C#',
  cpp: 'C++',
  c: 'C',
}

export function codeLanguageLabel(language: string): string {
  const name = language.trim().toLowerCase()
  return Object.hasOwn(CODE_LANGUAGE_LABELS, name) ? CODE_LANGUAGE_LABELS[name]! : name.slice(0, 3).toUpperCase()
}

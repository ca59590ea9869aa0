// Runs the checks, first the quick ones side by side, and ends with the line "N passed, N failed".
import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'

const quick = process.argv[2] === 'quick'
const results = mkdtempSync(join(tmpdir(), 'yorv-test-'))
let passed = 0
let failed = 0
const failures = []

function run(name, command, args) {
  return new Promise((resolve) => {
    const start = Date.now()
    const child = spawn(command, args, { stdio: ['ignore', 'pipe', 'pipe'] })
    let output = ''
    child.stdout.on('data', (data) => (output += data))
    child.stderr.on('data', (data) => (output += data))
    child.on('error', (error) => (output += error.message))
    child.on('close', (code) => {
      console.log(`${code === 0 ? 'ok    ' : 'FAILED'} ${name} (${((Date.now() - start) / 1000).toFixed(1)} s)`)
      if (code !== 0) console.log(output.split('\n').slice(-400).join('\n'))
      resolve(code)
    })
  })
}

/** A check without tests of its own counts as one. */
async function check(name, command, ...args) {
  if ((await run(name, command, args)) === 0) passed++
  else failed++
}

async function tests(project, ...wrapper) {
  const file = join(results, `${project}.json`)
  const vitest = [
    'npx',
    'vitest',
    'run',
    '--project',
    project,
    '--reporter=default',
    '--reporter=json',
    `--outputFile.json=${file}`,
  ]
  const [command, ...args] = [...wrapper, ...vitest]
  const code = await run(`${project} tests`, command, args)
  try {
    const report = JSON.parse(readFileSync(file, 'utf8'))
    passed += report.numPassedTests
    failed += report.numFailedTests
    for (const { name, assertionResults } of report.testResults)
      for (const { status, fullName, failureMessages } of assertionResults)
        if (status === 'failed')
          failures.push(`${relative('.', name)} > ${fullName}\n  ${failureMessages.join('\n').slice(0, 500)}`)
    // A file that could not even be loaded has no test to fail.
    if (code !== 0 && report.numFailedTests === 0) failed++
    if (report.numPassedTests + report.numFailedTests === 0) failed++
  } catch {
    failed++
  }
}

await Promise.all([
  check('types', 'npx', 'tsc', '-b'),
  check('lint', 'npx', 'oxlint'),
  check('format', 'npx', 'oxfmt', '--check'),
  check('unused files and packages', 'npx', 'knip'),
  tests('unit'),
])
if (!quick) {
  // What the unit tests have built is there. Two builds at once could get into each other's way.
  process.env.YORV_TEST_BUILT = '1'
  // The desktop has one display, so its tests run one after the other and leave most processors to the pages.
  await Promise.all([tests('page'), tests('desktop', 'scripts/with-desktop.sh')])
  await tests('program')
}
rmSync(results, { recursive: true, force: true })
// Repeats the failures in short, since the logs of the test runs are long.
if (failures.length) console.log(`\n${failures.join('\n')}\n`)
console.log(`${passed} passed, ${failed} failed`)
process.exit(failed ? 1 : 0)

/** The texts of the template commands. Their placeholders are filled when they are inserted. */

export const MEETING = `## Meeting Notes - {{date}}

### Attendees
-

### Agenda
1.

### Discussion
-

### Action Items
- [ ]

### Next Steps
-
`

export const DAILY = `# {{weekday}}, {{date}}

## Goals for Today
- [ ]

## Notes
-

## Gratitude
-

## Reflection
`

export const PROJECT = `# Project:

## Overview
Brief description of the project.

## Goals
-

## Timeline
- Start: {{date}}
- Target:

## Tasks
- [ ]

## Resources
-

## Notes
`

export const DECISION = `## Decision:

**Date:** {{date}}
**Status:** Pending

### Context
What is the background?

### Options

#### Option 1:
**Pros:**

-

**Cons:**

-

#### Option 2:
**Pros:**

-

**Cons:**

-

### Decision
(To be filled after decision is made)

### Rationale
Why this choice?
`

export const REVIEW = `# Weekly Review - {{date}}

## Accomplishments
-

## Challenges
-

## Lessons Learned
-

## Next Week's Priorities
1.
2.
3.

## Notes
`

export const STANDUP = `## Standup - {{date}}

### Yesterday
-

### Today
-

### Blockers
- None
`

export const RETRO = `# Retrospective - {{date}}

## What went well 👍
-

## What could improve 📈
-

## Action items ✅
- [ ]
`

export const ONE_ON_ONE = `## 1-on-1 with:
**Date:** {{date}}

### Check-in
How are things going?

### Updates
-

### Discussion Topics
-

### Action Items
- [ ]

### Next Meeting
`

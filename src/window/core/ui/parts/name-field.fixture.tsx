import { useState } from 'react'
import { NameField } from './row.tsx'

/** A name, which is always being changed. */
export default function ChangingName() {
  const [name, setName] = useState('Plan')
  return (
    <main>
      <h1>{name}</h1>
      <NameField key={name} name={name} onDone={(next) => next && setName(next)} />
    </main>
  )
}

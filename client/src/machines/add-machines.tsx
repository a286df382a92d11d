/*
 * Offers a search for machines, on the network at large or at one address, and a form to add each
 * one found. The results, the progress of the search and the refusals are read from the shared
 * MachinesState, so the list redraws as the state changes. A find fills state.found, each entry
 * there becomes a row, and a row opens its own form, which hands what was entered to state.add.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import type { MachineEndpoint } from '@zorlen/runtime/machines';
import { askForText } from '../dialog/ask.tsx';
import { showConfirmation } from '../notice/state.ts';
import { parameterFieldsOf } from './parameter-fields.ts';
import { ParameterForm } from './parameter-form.tsx';
import type { FoundMachine, MachineParameters, MachinesState } from './state.ts';

/** Machines that aren't the person's yet, and how to find them. */
export function AddMachines({ state }: { readonly state: MachinesState }) {
  const { value: found } = state.found;
  const { value: search } = state.search;
  // While entries has no value, this is false, so the hint for people without machines stays away
  // until the list is there and empty.
  const hasNone = state.entries.value?.size === 0;
  const find = async (endpoint?: MachineEndpoint) => {
    await state.find(endpoint);
    // Read anew from the signal: the found above belongs to the render before this search.
    const { length } = state.found.value;
    // No notice for an empty result; the paragraph under the list tells of it once the search is
    // done.
    if (length === 0) return;
    // At an address, drivers offer what may be there without asking it.
    if (endpoint) showConfirmation('Choose which machine it is, and add it.');
    else showConfirmation(length === 1 ? 'Found a machine.' : `Found ${length} machines.`);
  };
  const findAt = async () => {
    const address = await askForText({
      title: 'Where is the machine?',
      hint: 'Its address on the network, such as 192.168.1.20, or its serial port, such as /dev/ttyUSB0 or COM3.',
      action: 'Look there',
    });
    if (address === undefined) return;
    const isPath = address.startsWith('/') || /^com\d+$/i.test(address);
    void find(isPath ? { transport: 'serial', path: address } : { transport: 'network', address });
  };
  return (
    <section class="add" aria-label="Add a machine">
      {hasNone && search === 'off' && (
        <p class="hint">
          Printers, routers and mills that you add here can be watched and driven from Qiv.
        </p>
      )}
      <footer>
        <button
          type="button"
          class={hasNone ? 'main' : ''}
          disabled={search === 'running'}
          onClick={() => void find()}
        >
          {search === 'running' ? 'Looking …' : 'Find machines'}
        </button>
        <button type="button" disabled={search === 'running'} onClick={() => void findAt()}>
          Enter an address …
        </button>
      </footer>
      <ul>
        {found.map((machine) => (
          <Found key={machine.candidate.id} machine={machine} state={state} />
        ))}
      </ul>
      {search === 'done' && found.length === 0 && (
        <p class="hint" role="status">
          No other machine answers. Check that it is switched on and on the same network.
        </p>
      )}
      <p class="problem" role="alert">
        {state.refusals.value.get('')?.reason}
      </p>
    </section>
  );
}

interface FoundProps {
  readonly machine: FoundMachine;
  readonly state: MachinesState;
}

function Found({ machine, state }: FoundProps) {
  const { candidate, provider } = machine;
  const { manifest } = provider;
  // Goes from false to true and not back: once the form is open, its button is gone, and the form
  // stays for as long as the row does.
  const [isOpen, setOpen] = useState(false);
  // A simulated machine isn't asked for a code, even where its manifest names a secret.
  const needsCode = manifest.connection.credential === 'secret' && !manifest.simulated;
  const where =
    candidate.endpoint.transport === 'network'
      ? candidate.endpoint.address
      : candidate.endpoint.path;
  return (
    <li class="found">
      <div class="heading">
        <strong>{candidate.name}</strong>
        <span class="quiet">{manifest.simulated ? 'Simulated' : where}</span>
        {!isOpen && (
          <button
            type="button"
            aria-label={`Add ${candidate.name} …`}
            onClick={() => setOpen(true)}
          >
            Add …
          </button>
        )}
      </div>
      {isOpen && <AddForm machine={machine} state={state} needsCode={needsCode} />}
    </li>
  );
}

/**
 * Holds what is typed until state.add takes it. A refusal leaves the form and its fields as they
 * are, with the reason below, so the person can correct one field and try again.
 */
function AddForm({ machine, state, needsCode }: FoundProps & { readonly needsCode: boolean }) {
  const { candidate, provider } = machine;
  const first = useRef<HTMLInputElement>(null);
  // The empty list has this run once, on mount. If it ran after each render, typing an access code
  // would throw the focus back to the name.
  useEffect(() => first.current!.focus(), []); // the button goes
  const [name, setName] = useState(candidate.name);
  const [accessCode, setAccessCode] = useState('');
  const [problem, setProblem] = useState<string>();
  const [isBusy, setBusy] = useState(false);
  // With a saved code the field may stay empty, and an empty accessCode is then what state.add
  // gets.
  const isSaved = candidate.credential === 'saved';
  const add = async (configuration: MachineParameters) => {
    // Trimmed and fixed before the await, so the confirmation names what was sent, whatever is
    // typed meanwhile.
    const entered = { name: name.trim(), accessCode: accessCode.trim(), configuration };
    // Disables the form while the machine answers, so that a second submit can't add it twice.
    setBusy(true);
    const refusal = await state.add(machine, entered);
    if (refusal === undefined) showConfirmation(`${entered.name} was added.`);
    // On success the refusal is undefined, which also clears the problem of an earlier try.
    setProblem(refusal);
    setBusy(false);
  };
  // The form can be sent once the name has more than spaces and a needed code is saved or typed. A
  // name of two spaces keeps it disabled, as does an empty code for a machine that needs one and
  // has none saved.
  return (
    <ParameterForm
      fields={parameterFieldsOf({ configuration: provider.bindingConfiguration }, [])}
      title={isBusy ? 'Connecting …' : 'Add'}
      isDisabled={isBusy || !name.trim() || (needsCode && !isSaved && !accessCode.trim())}
      onSubmit={(configuration) => void add(configuration)}
    >
      <label>
        Name
        <input
          ref={first}
          type="text"
          value={name}
          onInput={({ currentTarget }) => setName(currentTarget.value)}
        />
      </label>
      {needsCode && (
        <label>
          Access code
          <input
            type="password"
            autoComplete="off"
            placeholder={isSaved ? 'Saved' : 'Shown on the machine’s screen'}
            value={accessCode}
            onInput={({ currentTarget }) => setAccessCode(currentTarget.value)}
          />
        </label>
      )}
      <p class="problem" role="alert">
        {problem}
      </p>
    </ParameterForm>
  );
}

import { useRef } from 'preact/hooks';
import { ask, TextForm, type TextFormProps, type TextQuestion } from '../dialog/ask.tsx';

export interface AddressAnswer {
  readonly text: string;
  /** The project follows the repository, and nothing of it goes there. */
  readonly fetchOnly?: true;
}

/** Has the person enter a repository, and say whether the project only follows it. */
export function askForAddress(question: TextQuestion): Promise<AddressAnswer | undefined> {
  return ask<AddressAnswer>((answer) => <AddressForm {...question} onAnswer={answer} />);
}

type AddressFormProps = Omit<TextFormProps, 'onAnswer' | 'children'> & {
  readonly onAnswer: (answer: AddressAnswer) => void;
};

function AddressForm({ onAnswer, ...question }: AddressFormProps) {
  const isFollowing = useRef<HTMLInputElement>(null);
  return (
    <TextForm
      {...question}
      onAnswer={(text) =>
        onAnswer({ text, ...(isFollowing.current?.checked && { fetchOnly: true }) })
      }
    >
      <label>
        <input type="checkbox" ref={isFollowing} /> Only take changes from there
      </label>
    </TextForm>
  );
}

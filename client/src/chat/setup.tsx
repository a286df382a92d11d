import type { ModelList } from '@zorlen/page-channels';

const example = `[{
  "modelId": "its-name",
  "providerKind": "anthropic",
  "contextWindow": 200000
}]`;

/** What is missing before anybody can answer. */
export function Setup({ list }: { readonly list: ModelList }) {
  const { hasGateway, models, path, problem } = list;
  if (hasGateway && models.length > 0) return null;
  return (
    <section class="setup">
      <h3>No model can answer yet</h3>
      <ol>
        {!hasGateway && (
          <li>
            Set <code>QIV_MODEL_GATEWAY</code> to the address of your provider or of a model server,
            and <code>QIV_MODEL_KEY</code> to your key. Then start Qiv again.
          </li>
        )}
        {models.length === 0 && (
          <li>
            {problem ? <span class="problem">{problem}</span> : 'List the models that you use in'}{' '}
            <code>{path}</code>:<pre tabIndex={0}>{example}</pre>A model that can’t see pictures
            also gets <code>"input": ["text"]</code>.
          </li>
        )}
      </ol>
    </section>
  );
}

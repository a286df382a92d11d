/** What an agent that doesn't know Qiv has to know of it. */
export const agentGuidance = `You work in a project of Qiv, where physical things are designed in code. Models are source files of the project; kernels turn them into geometry, which the person sees beside this chat.

- Edit the source files. The person's view follows each save.
- Build a model with the tool "evaluate_model" of the server "qiv" after you have changed it, and look at it with "screenshot" before you say that it is done.
- Where the project has geometric tests, run "test_model".
- Values that the person sets in the window are saved parameters: read and change them with the parameter tools, not in files below ".qiv". They stay behind when a model's file is moved or renamed, so move their record along: that of "parts/lid.scad" is ".qiv/parameters/parts/lid.scad.json".
- The skills below ".agents/skills" of the additional folder tell how each kind of model is written. Read the one that fits before you write a new model.
- Say what you changed in a few words, with measures where they matter.`;

import js from '@eslint/js';
import reactHooks from 'eslint-plugin-react-hooks';
import tseslint from 'typescript-eslint';
import noAreaCycles from './eslint/no-area-cycles.js';
import oneWayImports from './eslint/one-way-imports.js';

/**
 * A block that sets a rule again with options replaces the earlier options instead of adding to
 * them. In a `.test.ts` file, `no-restricted-syntax` therefore holds the `toMatchObject` selector
 * alone, so a selector meant for several groups of files has to stand in each of their blocks. The
 * first entry has nothing but `ignores`, which excludes those folders from all blocks. `process`
 * and `console` are declared for `.js` files because the recommended rules report undefined
 * globals.
 */
export default tseslint.config(
  { ignores: ['app/dist/', 'app/build/', 'app/run/', 'release/', 'node_modules/'] },
  js.configs.recommended,
  {
    files: ['**/*.ts', '**/*.tsx'],
    extends: [tseslint.configs.recommendedTypeChecked],
    languageOptions: {
      parserOptions: { projectService: true, tsconfigRootDir: import.meta.dirname },
    },
    plugins: {
      nimbrel: { rules: { 'no-area-cycles': noAreaCycles, 'one-way-imports': oneWayImports } },
    },
    rules: {
      'nimbrel/no-area-cycles': 'error',
      'nimbrel/one-way-imports': 'error',
      '@typescript-eslint/no-floating-promises': 'error',
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_' }],
      '@typescript-eslint/require-await': 'off',
      '@typescript-eslint/restrict-template-expressions': ['error', { allowNumber: true }],
      'no-console': 'error',
      'no-restricted-syntax': [
        'error',
        {
          selector: "ImportDeclaration[source.value='zod'] > ImportSpecifier[imported.name='z']",
          message: 'Use `import * as z`: the named import bundles all of zod, with every locale.',
        },
      ],
      eqeqeq: ['error', 'always', { null: 'ignore' }],
    },
  },
  {
    files: ['scripts/**', 'bench/**', 'stand-ins/**'],
    rules: { 'no-console': 'off' },
  },
  {
    files: ['**/fixtures/**', 'tests/helpers/**', 'stand-ins/**'],
    ignores: ['**/*.test.*', 'tests/helpers/own-data-root.ts'],
    rules: {
      'no-restricted-syntax': [
        'error',
        {
          selector: 'Program > ExpressionStatement > CallExpression[callee.name=/^(before|after)/]',
          message:
            'Test files share their modules: only the first gets this hook. Export a function.',
        },
      ],
    },
  },
  {
    files: ['**/*.test.ts', '**/*.test.tsx'],
    rules: {
      'no-restricted-syntax': [
        'error',
        {
          selector:
            "CallExpression[callee.property.name='toMatchObject'] :matches(Property, ArrayExpression) > Literal[regex]:not(MemberExpression Literal)",
          message: 'A RegExp in toMatchObject matches anything. Use expect.stringMatching.',
        },
      ],
    },
  },
  {
    files: ['**/*.test.ts', '**/*.test.tsx'],
    ignores: ['**/*.mocked.test.*'],
    rules: {
      'no-restricted-properties': [
        'error',
        {
          object: 'vi',
          property: 'mock',
          message: 'Test files share their modules. One that replaces them is named .mocked.test.',
        },
      ],
    },
  },
  {
    files: ['**/*.js'],
    languageOptions: { globals: { process: 'readonly', console: 'readonly' } },
  },
  {
    files: ['app/page/**/*.ts', 'app/page/**/*.tsx'],
    ignores: ['**/*.test.*'],
    ...reactHooks.configs.flat['recommended-latest'],
  },
  {
    files: ['app/page/**/*.ts', 'app/page/**/*.tsx'],
    ignores: ['app/page/foundation/store/**', '**/*.test.*', '**/fixtures/**'],
    rules: {
      'no-restricted-globals': [
        'error',
        ...['localStorage', 'sessionStorage'].map((name) => ({
          name,
          message: 'Use foundation/store.',
        })),
      ],
    },
  },
);

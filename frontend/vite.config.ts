import react from "@vitejs/plugin-react";
import tailwindcss from "@tailwindcss/vite";
import { defineConfig } from "vitest/config";

// Libraries and `src/shell` get script files of their own. When only a view changes, the build then needn't
// compress them again.
const chunks = [
  { name: "react-vendor", test: /node_modules\/(react|react-dom|scheduler)\// },
  { name: "shell", test: /src\/shell\// },
  { name: "query-vendor", test: /node_modules\/@tanstack\// },
  { name: "icons-vendor", test: /node_modules\/lucide-react\// },
  { name: "vendor", test: /node_modules\// },
  // One file for everything else that the first page needs, because each further file delays it.
  { name: "start", tags: ["$initial" as const] },
];

export default defineConfig({
  plugins: [react(), tailwindcss()],
  server: { port: 1420, strictPort: true },
  build: {
    target: "safari16",
    // Keep every asset in a file of its own, because the page's security policy blocks inline fonts.
    assetsInlineLimit: 0,
    // The libraries' licences, which have to be distributed with them. Further notices are in "public".
    license: { fileName: "notices/libraries.md" },
    modulePreload: { polyfill: false },
    cssCodeSplit: false,
    chunkSizeWarningLimit: 1500,
    rolldownOptions: {
      output: {
        codeSplitting: {
          groups: chunks.map((chunk, index) => ({ ...chunk, priority: chunks.length - index })),
        },
        assetFileNames: ({ names }) =>
          names[0]?.endsWith(".css") ? "assets/index-[hash].css" : "assets/[name]-[hash][extname]",
      },
    },
  },
  test: {
    environment: "jsdom",
    setupFiles: ["test/setup.ts"],
    include: ["src/**/*.test.{ts,tsx}", "test/**/*.test.{ts,tsx}"],
    restoreMocks: true,
    // Long enough for a busy machine. Only failing tests take this long.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    maxWorkers: "50%",
  },
});

import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { Frame } from "./app/Frame";
import { startTheme } from "./app/theme";
import "./styles.css";
import { Overview } from "./views/overview/View";

startTheme();

const queries = new QueryClient({
  defaultOptions: { queries: { retry: false, refetchOnWindowFocus: false }, mutations: { retry: false } },
});

createRoot(document.getElementById("root")!).render(
  <StrictMode>
    <QueryClientProvider client={queries}>
      <Frame>
        <Overview />
      </Frame>
    </QueryClientProvider>
  </StrictMode>,
);

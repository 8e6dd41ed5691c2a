import { lazy } from "react";

// Loaded only when it is opened, because the view is large.
export default lazy(() => import("./SkillHubView"));

declare module "../../navigation" {
  interface Views {
    skills: true;
  }
}

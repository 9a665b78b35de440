import { render } from "preact";
import "./tokens.css";
import { inWindow, token } from "./invoke";
import { Frame } from "./parts/Frame";
import { Login } from "./parts/Login";

// Whoever has to log in again in the middle of something finds it as it was.
const App = () => {
    const inside = inWindow || token.value !== "";
    return (
        <>
            {!inside && <Login />}
            <div hidden={!inside} style={{ height: "100%" }}>
                <Frame />
            </div>
        </>
    );
};

render(<App />, document.body);
